// What the calls on external disks share.
#pragma once

#include <tebosdk/volume.h>

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "common/kernel/mounts.h"
#include "common/volumes/external_disks.h"

inline std::string PartitionPath(const char *disk, int number) {  // below 1: the whole disk
  return std::string("/dev/") + disk + (number > 0 ? std::to_string(number) : "");
}

// Where a disk or a partition has the marks of an array behind its data, such as "0xc7fe000": half of a mirror then looks as if
// it were alone. Marks before the data are none of these: they hide it, or are left of an array that is gone. Nothing, logged,
// when that can't be told.
std::optional<std::vector<std::string>> FindArrayMarks(const std::string &device, Place caller = Here());

// Mounts a partition where it was, for a disk that has to stay. 0 or -1.
int MountAgain(const char *disk, const EXT_PART_VOL_INFO &partition, bool isUsb);

// Lets others have the number of a disk that goes: 0 or -1. Disks of one identifier share theirs, until all of them are gone.
int FreeNumber(const char *disk, int number, int portType);

// What a machine that lives on external disks alone has on one that goes, a swap file, its database and the queue of its
// printers, is moved to another, as far as there is one. Nothing of that keeps the disk from going.
class HandOff {
 public:
  enum Database { kElsewhere, kPaused, kMoved };
  explicit HandOff(const char *volume);  // before the unmount
  void Finish(bool isGone) const;        // after it; what only had to pause goes on when the volume stays

 private:
  Database database_;
};
