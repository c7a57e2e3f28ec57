// A running system, as it is below the storage spaces.
#pragma once

#include <tebosdk/partition.h>

#include "tests/raid/arrays.h"

// With small members, so that new ones are soon in sync.
inline void MakeMirror(const char *path, const char *members, int mebibytes) {
  const Words devices(members);
  const PTLIBSZLIST list = devices;
  const RAID_CREATE_INFO request = {path, nullptr, RAID_1, 0, list->count, uint64_t(mebibytes) << 20, list, 0};
  EQUAL(RAIDCreate(&request), 0);
}

// On sda.
inline void MakeSystemArrays() {
  EQUAL(PartitionCreate("/dev/sda", PARTITION_SYSTEM, nullptr), 0);
  MakeMirror("/dev/md0", "/dev/sda1", 16);
  MakeMirror("/dev/md1", "/dev/sda2", 16);
}
