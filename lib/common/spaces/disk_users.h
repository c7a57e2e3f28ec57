// What uses a disk, and would be destroyed if a space took the disk.
#pragma once

#include <tebocore.h>

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/change.h"
#include "base/system.h"
#include "common/failure.h"

// Whether a disk is a member of any array but the system's; nothing when that can't be told.
std::optional<bool> HasDataRaid(const char *disk);

// -1, recorded with 0xDA00, when such an array has one of the disks.
int RefuseDisksWithData(PTLIBSZLIST disks);
// The same when anything but the system uses one, or when it is in none of these containers (DISK_CONTAINER_...). Another
// appliance's system that came with the disk, and that nobody uses, goes with LeaveOldArray.
int RefuseDisksInUse(PTLIBSZLIST disks, int containers);

// -1, recorded for the caller, when the device is mounted or lies below another one. Tools may hold one for a moment.
int RefuseInUse(const char *device, Place caller = Here());

// Before the first write to a disk that is made anew: what it or its system partitions were members of, the device manager would
// bring back. A disk that anything but our own system uses keeps all that it has.
int LeaveOldArray(const char *disk);

// Locks disks that become part of a space. Until an array has them, which takes a while, nothing else shows that they
// are taken.
class DiskClaims {
 public:
  int Add(PTLIBSZLIST disks);  // -1, recorded with 0xDA00, when another process has one of them, or erases it

 private:
  std::vector<std::unique_ptr<ChangeLock>> locks_;
};

// The question before a disk goes, or is written anew. Nobody can begin to use the device while this lives.
class DeviceHold {
 public:
  explicit DeviceHold(const std::string &device);
  // No file system in any mount table, no swap space, array or mapping lies on the device or on one of its partitions, and
  // no process writes to them. A device that is gone is free.
  bool isFree;

 private:
  Fd device_;
};

// Also gives those a moment that are just letting go, such as a file system's driver outside the kernel.
bool IsReleased(const std::string &device);
