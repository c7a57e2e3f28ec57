#include "common/common.h"

#include <tebosdk/external.h>

#include "lvm/lvm_internal.h"

// The appliance's own groups lie on arrays. One on a plain disk in a bay is left from another machine; a disk on eSATA or
// USB is somebody's own and none of our business.
static bool IsIllegal(const char *device) {
  const DISK_PORT_TYPE port = TEBODiskPortCheck(device);
  return port == INTERNAL_DEVICE || port == EUNIT_DEVICE;
}

int LVMCleanIllegal() {
  for (int before = INT32_MAX;;) {
    LVM_PV_SB_LIST *list = nullptr;
    if (LVMPvScan() < 0 || LVMPvSBEnum(&list) < 0) return -1;
    int illegal = 0;
    for (const LVM_PV_SB_LIST *node = list; node; node = node->next) illegal += IsIllegal(node->pv->path);
    const bool isStuck = illegal >= before;
    for (const LVM_PV_SB_LIST *node = list; node && !isStuck; node = node->next) {
      if (!IsIllegal(node->pv->path)) continue;
      if (*node->pv->vgPath) LVMRemove(node->pv->vgPath, nullptr);
      LVMPvRemove(node->pv->path);
    }
    LVMPvSBListFree(list);
    if (illegal == 0) return 0;
    if (isStuck) return FAIL(kErrFailure, "%d illegal physical volumes can't be removed", illegal);
    before = illegal;
  }
}
