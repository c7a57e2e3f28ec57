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
  for (int before = INT32_MAX;;) {
    LVM_PV_SB_LIST *list = nullptr;
    if (LVMPvScan() < 0 || LVMPvSBEnum(&list) < 0) return -1;
    int illegal = 0;
    for (const LVM_PV_SB_LIST *node = list; node; node = node->next) illegal += IsIllegal(*node->pv);
    const bool isStuck = illegal >= before;
    for (const LVM_PV_SB_LIST *node = list; node && !isStuck; node = node->next) {
      const LVM_PV_SB &pv = *node->pv;
      if (!IsIllegal(pv)) continue;
      if (*pv.vgPath && !IsNameOfLegal(list, pv) && LVMRemove(pv.vgPath, nullptr) < 0) continue;
      LVMPvRemove(pv.path);
    }
    LVMPvSBListFree(list);
    if (illegal == 0) return 0;
    if (isStuck) return FAIL(kErrFailure, "%d illegal physical volumes can't be removed", illegal);
    before = illegal;
  }
}
