#include "iscsilun/iscsilun_internal.h"

// The settings go first: what is left by an interruption then is a LUN that nobody knows, whole, never a record without
// its data.
int IscsiLunDelete(int lid, const std::function<int(ISCSI_LUN_STRUCT &)> &removeData, Place caller) {
  const IscsiLunHold hold(lid, caller);
  if (!hold) return -1;
  IscsiStoredLun stored(lid);
  if (!stored) return FAILED("Failed to get configuration of lid: %d", lid);
  ISCSI_LUN_STRUCT &lun = *stored.Lun();
  const bool wasUp = IscsiLunIsUp(stored);
  if (TEBOiSCSIConfLunRemove(&lun) < 0)
    return FAILED("Failed to remove configuration of lid: %d, lun_name = %s\n lun_object still exists path:%s", lid,
                  lun.name, lun.rootpath);
  const int result = IscsiLunTakeDown(stored) < 0 ? -1 : removeData(lun);
  const KeepRecord record;
  IscsiLunEndProgress(lid);
  if (result < 0) {
    LOG(LOG_ERR, "Failed to delete lun object of lid: %d, lun_name = %s", lid, lun.name);
    if (TEBOiSCSIConfLunUpdate(&lun) == 0 && wasUp) TEBOiSCSILunLoad(&lun);
    return -1;
  }
  // What stays of these is harmless: the next LUN of this id gets no mappings.
  for (const ISCSI_MAPPING_OBJECT &mapping : stored.Mappings())
    if (TEBOiSCSIConfMappingRemove(mapping.tid, lid) < 0)
      LOG(LOG_ERR, "Failed to remove mapping config with tid:%d lid:%d", mapping.tid, lid);
  return 0;
}

int TEBOiSCSILunDelete(ISCSI_LUN_STRUCT *lun) {
  if (!lun) return FAIL(kErrBadParameter, "Bad parameters");
  return IscsiLunDelete(lun->lid, [](ISCSI_LUN_STRUCT &stored) {
    return TEBOiSCSILunObjectDelete(&stored) < 0 ? -1 : (lunbkp_taskconfig_update(nullptr, &stored), 0);
  });
}
