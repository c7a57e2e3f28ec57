// The write-intent bitmap of an array, which the tool gives to each large one: after a power cut only what it marks is synced.
#pragma once

#include <tebosdk/raid.h>

#include "common/kernel/raid_attribute.h"
#include "common/run.h"

inline bool HasBitmap(int number) {
  return ReadFirstLine(RaidAttribute(number, "bitmap/location")).value_or("none") != "none";
}

// Whether the tool gives a new array of this size a bitmap by itself.
inline bool IsLargeRaid(const RAID_INFO &raid) {
  constexpr uint64_t kLarge = uint64_t{100} << 30;
  return raid.componentSize > kLarge && raid.level & (RAID_1 | RAID_5 | RAID_6 | RAID_10);
}

// "internal" or "none". 0 or -1; not while the array is synced.
inline int SetBitmap(const char *mdPath, const char *kind, Place caller = Here()) {
  const AsRoot root;
  const Arguments command = {"/sbin/mdadm", "--grow", mdPath, std::string("--bitmap=") + kind};
  if (Run(command, caller) == 0) return 0;
  return FAIL_AT(caller, kErrCommand, "Failed to do '%s'", CommandLine(command).c_str());
}
