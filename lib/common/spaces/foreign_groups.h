// The kernel and the tools also show what belongs to others: the volume groups and arrays that clients have on their LUNs, and
// those on disks that somebody has put into a bay. Every machine calls its first ones the same, so that a name never tells
// whose they are.
#pragma once

#include <string>
#include <string_view>
#include <vector>

// The arrays that hold no volume group of this machine, such as "/dev/md5": LUNs, and all that no space has. One whose disks
// can't be read may hold one, and so may one that becomes a space just now, and those of expansion units.
std::vector<std::string> ForeignArrays();

// A start assembles and activates all that it sees, and the groups and arrays that a client has on his LUN then keep it from
// being served. This stops them, unless somebody uses them: those on a device and on its partitions, or on all LUNs that are
// arrays of their own.
void StopClientsOf(const std::string &device);
void StopClientsOfLuns();

// Whether the logical volume that runs under a path lies where no group of this machine can be.
bool IsForeignVolume(const std::string &path);

// A start may have come to such a volume first, and it runs under the path of one of ours, whose group is told by its UUID. Then
// this stops it, unless somebody uses it, and is true.
bool TakeNameBack(const std::string &path, std::string_view group);
