// The kernel's table of disks and partitions.
#pragma once

#include <stdint.h>

#include <optional>
#include <string>
#include <vector>

#include "common/failure.h"

struct KernelPartition {
  unsigned int major, minor;
  uint64_t kibibytes;  // 1 for an extended partition
  std::string name;    // "sda", "sda1", "md2"
};

// All of them, in the kernel's order; nothing when the table can't be read, which is recorded.
std::optional<std::vector<KernelPartition>> ReadPartitions(Place caller = Here());
