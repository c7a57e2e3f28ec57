// The kernel and the tools also show what belongs to others: the volume groups and arrays that clients have on their LUNs, and
// those on disks that somebody has put into a bay. Every machine calls its first ones the same, so that a name never tells
// whose they are.
#pragma once

#include <string>
#include <vector>

// The arrays that hold no volume group of this machine, such as "/dev/md5": LUNs, and all that no space has. One whose disks
// can't be read may hold one, and so may one that becomes a space just now.
std::vector<std::string> ForeignArrays();

// Whether the logical volume that runs under a path lies where no group of this machine can be.
bool IsForeignVolume(const std::string &path);

// Stops the logical volume that runs under a path; false when somebody uses it.
bool StopVolume(const std::string &path);
