#include "common/common.h"

#include "lvm/lvm_internal.h"

// Ends the use of a pool that an earlier life of the device left and that came up again; one in use stays.
static bool DeactivateOldGroup(const char *device) {
  LVM_PV_SB *read = nullptr;
  const int found = LVMPvSBGet(device, &read);
  const Heap<LVM_PV_SB> pv(read);
  return found == 1 && *pv->vgUuid &&
         RunLvm({"/sbin/vgchange", "-an", "--select", Format("vg_uuid=%s", pv->vgUuid)}) == 0;
}

int LVMPvCreate(const char *device) {
  if (!device) return FAIL(kErrBadParameter, "Bad parameters");
  const Arguments command = {"/sbin/pvcreate", "-ff", "-y", "--metadatasize", "512K", device};
  if (RunLvm(command) == 0 || (DeactivateOldGroup(device) && RunLvm(command) == 0)) return 0;
  return FAIL(kErrCommand, "Failed to '%s'", CommandLine(command).c_str());
}

int LVMPvRemove(const char *pvPath) {
  if (!pvPath) return FAIL(kErrBadParameter, "Bad parameters");
  if (RunLvm({"/sbin/pvremove", "-ff", "-y", pvPath}) == 0) return 0;
  return FAIL(kErrCommand, "Failed to pvremove '%s'", pvPath);
}

int LVMPvExpand(const LVM_VG_INFO *vg) {
  if (!vg) return FAIL(kErrBadParameter, "Bad parameters");
  int result = 0;
  for (int i = 0; i < vg->pvs->count; i++) {
    const Arguments command = {"/sbin/pvresize", vg->pvs->items[i]};
    if (RunLvm(command) != 0) result = FAIL(kErrCommand, "Failed to do '%s'", CommandLine(command).c_str());
  }
  return result;
}
