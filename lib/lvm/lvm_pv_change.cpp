#include "common/common.h"

#include "lvm/lvm_internal.h"

int LVMPvCreate(const char *device) {
  if (!device) return FAIL(kErrBadParameter, "Bad parameters");
  return RunLvm({"/sbin/pvcreate", "-ff", "-y", "--metadatasize", "512K", device});
}

int LVMPvRemove(const char *pvPath) {
  if (!pvPath) return FAIL(kErrBadParameter, "Bad parameters");
  return RunLvm({"/sbin/pvremove", "-ff", "-y", pvPath}) == 0 ? 0 : FAILED("Failed to pvremove '%s'", pvPath);
}

int LVMPvExpand(const LVM_VG_INFO *vg) {
  if (!vg) return FAIL(kErrBadParameter, "Bad parameters");
  int result = 0;
  for (int i = 0; i < vg->pvs->count; i++)
    if (RunLvm({"/sbin/pvresize", vg->pvs->items[i]}) < 0) result = -1;
  return result;
}
