// The layouts of this system's disks: the newest one, and what each keeps free, in sectors.
#pragma once

#include <tebosdk/partition.h>

inline constexpr int kNewestLayout = 10;
inline constexpr uint64_t kBeforeLogical = 16096;  // in front of each logical partition

// What the system partitions take at the beginning of a disk, with the gap behind them. Those without arrays of their own
// have the room that the newest with arrays takes.
inline uint64_t SystemSectors(int version) {
  uint64_t sectors = 0;
  for (const TEBO_PART_LAYOUT &layout : grgAllTeboPartLayout) {
    if (!layout.isRaid) continue;
    const uint64_t *const sizes = layout.creationSizes;
    sectors = layout.partitions[0].start + sizes[0] + sizes[1] + sizes[2];
    if (layout.version == version) break;
  }
  return sectors;
}
