// The arrays that the system itself is on.
#pragma once

#include <tebosdk/raid.h>

// The root and the swap array.
struct SystemArrays : RAID_SYSTEM {
  explicit SystemArrays(bool isWanted = true) : RAID_SYSTEM{}, isRead(isWanted && RAIDSystemGet(this) == 0) {}
  ~SystemArrays() { RAIDSystemFree(this); }
  SystemArrays(const SystemArrays &) = delete;
  SystemArrays &operator=(const SystemArrays &) = delete;

  bool isRead;
};
