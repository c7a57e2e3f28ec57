#include "common/common.h"

#include <tebosdk/external.h>

#include "lvm/lvm_internal.h"

// The appliance's own groups lie on arrays. One on a plain disk in a bay is left from another machine; a disk on eSATA or
// USB is somebody's own and none of our business.
static bool IsIllegal(const LVM_PV_SB &pv) {
  const DISK_PORT_TYPE port = TEBODiskPortCheck(pv.path);
  return port == INTERNAL_DEVICE || port == EUNIT_DEVICE;
}

// Another machine's group may be called like one of ours, which a removal by name would hit.
static bool IsNameOfLegal(const LVM_PV_SB_LIST *list, const LVM_PV_SB &pv) {
  for (; list; list = list->next)
    if (strcmp(list->pv->vgPath, pv.vgPath) == 0 && !IsIllegal(*list->pv)) return true;
  return false;
}

int LVMCleanIllegal() {
  for (size_t before = SIZE_MAX;;) {
    Owned<LVM_PV_SB_LIST, LVMPvSBListFree> list;
    if (LVMPvScan() < 0 || LVMPvSBEnum(Out(list)) < 0) return -1;
    Arguments disks;
    for (const LVM_PV_SB_LIST *node = list.get(); node; node = node->next)
      if (IsIllegal(*node->pv)) disks.emplace_back(node->pv->path);
    if (disks.empty()) return 0;
    if (disks.size() >= before) return FAIL(kErrFailure, "%zu illegal physical volumes can't be removed", disks.size());
    before = disks.size();
    const Named named(disks);
    for (const LVM_PV_SB_LIST *node = list.get(); node; node = node->next) {
      const LVM_PV_SB &pv = *node->pv;
      if (!IsIllegal(pv)) continue;
      if (*pv.vgPath && !IsNameOfLegal(list.get(), pv) && LVMRemove(pv.vgPath, nullptr) < 0) continue;
      LVMPvRemove(pv.path);
    }
  }
}
