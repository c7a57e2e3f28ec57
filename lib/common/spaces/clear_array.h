#pragma once

#include "common/common.h"
#include "common/spaces/disk_users.h"
#include "common/spaces/foreign_groups.h"

// A new array shows what an older one has left in the same place: partitions or a volume group, such as a LUN's client had
// them, which keep the tools from using it, or the blocks of an SSD cache, which must not be lost.
inline int ClearArray(const char *mdPath) {
  constexpr size_t kStart = 1 << 20;
  const AsRoot root;
  StopClientsOf(mdPath);  // the device manager may have brought the group up
  if (RefuseInUse(mdPath) < 0) return -1;
  const Fd device = Open(mdPath, O_WRONLY);
  if (device && WriteAll(device.Get(), std::string(kStart, '\0')) && fsync(device.Get()) == 0) return 0;
  return FAIL(kErrWrite, "Failed to clear %s, errno=%m", mdPath);
}
