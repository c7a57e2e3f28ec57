// What the layouts of this system's disks keep free, in sectors.
#pragma once

#include <stdint.h>

inline constexpr uint64_t kBeforeLogical = 16096;  // in front of each logical partition

// What the system partitions take at the beginning of a disk, with the gap behind them.
constexpr uint64_t SystemSectors(int layout) {
  switch (layout) {
    case 1:
      return 2634660;
    case 2:
      return 6281415;
    case 6:
      return 9430155;
    default:
      return 9437184;
  }
}
