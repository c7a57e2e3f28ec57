#include "common/common.h"

#include "lvm/lvm_internal.h"

int LVMPoweroff() {
  if (access("/proc/mounts", R_OK) != 0) return FAIL(kErrOpen, "Failed to open %s", "/proc/mounts");
  UnmountAll("/dev/vg");
  UnmountAll("/dev/mapper/vg");  // what the kernel calls them
  LVMVgDeActivate(nullptr);
  return 0;
}
