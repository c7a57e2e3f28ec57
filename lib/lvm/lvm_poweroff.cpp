#include "common/common.h"

#include "lvm/lvm_internal.h"

int LVMPoweroff() {
  if (!UnmountAll("/dev/vg", "/dev/mapper/vg")) return -1;
  LVMVgDeActivate(nullptr);
  return 0;
}
