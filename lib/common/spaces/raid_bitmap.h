// The write-intent bitmap of an array, which the tool gives to each large one: after a power cut only what it marks is synced.
#pragma once

#include "common/kernel/raid_attribute.h"
#include "common/run.h"

inline bool HasBitmap(int number) {
  return ReadFirstLine(RaidAttribute(number, "bitmap/location")).value_or("none") != "none";
}

// "internal" or "none". 0 or -1; not while the array is synced.
inline int SetBitmap(const char *mdPath, const char *kind, Place caller = Here()) {
  const AsRoot root;
  const Arguments command = {"/sbin/mdadm", "--grow", mdPath, std::string("--bitmap=") + kind};
  if (Run(command, caller) == 0) return 0;
  return FAIL_AT(caller, kErrCommand, "Failed to do '%s'", CommandLine(command).c_str());
}
