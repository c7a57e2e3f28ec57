// What uses a disk: whoever takes it would destroy that.
#pragma once

#include <tebocore.h>

#include <optional>

// Whether a disk is a member of any array but the system's; nothing when that can't be told.
std::optional<bool> HasDataRaid(const char *disk);

// -1, recorded with 0xDA00, when such an array has one of the disks.
int RefuseDisksWithData(PTLIBSZLIST disks);
// The same when anything but the system uses one, or when it is in none of these containers (DISK_CONTAINER_...).
int RefuseDisksInUse(PTLIBSZLIST disks, int containers);
