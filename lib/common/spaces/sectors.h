// Disks with larger sectors than others. An array has the sectors of its largest, and so has what lies on it.
#pragma once

#include <tebosdk/disk.h>

#include "common/failure.h"

inline int SectorOf(const char *device, Place caller = Here()) {
  int32_t bytes;
  if (DiskLogicalBlockSizeGet(device, &bytes) == 1) return bytes;
  return FAIL_AT(caller, kErrQuery, "Failed to get the sectors of %s", device);
}

inline int LargestSectorOf(PTLIBSZLIST devices, Place caller = Here()) {
  int largest = 0;
  for (int i = 0; devices && i < devices->count; i++) {
    const int sector = SectorOf(devices->items[i], caller);
    if (sector < 0) return -1;
    largest = std::max(largest, sector);
  }
  return largest;
}
