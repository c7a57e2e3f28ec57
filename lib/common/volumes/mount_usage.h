// How full a mounted disk is, as records of external disks tell it.
#pragma once

#include <stdint.h>
#include <sys/statvfs.h>

#include <algorithm>

#include "common/kernel/mounts.h"

struct MountUsage {
  uint64_t total, used;  // in MiB
  int status;            // 0; 1 the file system is corrupt, 2 it can't be asked
};

inline MountUsage UsageOf(const Mount &mount) {
  struct statvfs fs;
  if (statvfs(mount.path.c_str(), &fs) != 0) return {0, 0, 2};
  const auto mebibytes = [&fs](uint64_t blocks) { return (blocks * fs.f_frsize + (1 << 20) - 1) >> 20; };
  const uint64_t total = mebibytes(fs.f_blocks), available = mebibytes(fs.f_bavail);
  return {total, total - std::min(total, available), mount.Has("corrupt") ? 1 : 0};
}
