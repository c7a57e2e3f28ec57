#include "common/common.h"

#include "lvm/lvm_internal.h"

int LVMPoweroff() {
  if (!UnmountAll("/dev/vg", "/dev/mapper/vg")) return -1;
  const Named arrays("/dev/md.*");  // they are stopped next, whosever groups they have
  LVMVgDeActivate(nullptr);
  return 0;
}
