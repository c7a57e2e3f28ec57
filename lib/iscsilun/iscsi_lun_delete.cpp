#include "iscsilun/iscsilun_internal.h"

// The settings go first: what is left by an interruption then is a LUN that nobody knows, whole, never a record without
// its data.
int TEBOiSCSILunDelete(ISCSI_LUN_STRUCT *lun) {
  if (!lun) return FAIL(kErrBadParameter, "Bad parameters");
  const IscsiLunHold hold(lun->lid);
  if (!hold) return -1;
  IscsiStoredLun stored(lun->lid);
  if (!stored) return FAILED("Failed to get configuration of lid: %d, lun_name = %s", lun->lid, lun->name);
  ISCSI_LUN_STRUCT &old = *stored.Lun();
  const bool wasUp = IscsiLunIsUp(stored);
  if (TEBOiSCSIConfLunRemove(&old) < 0)
    return FAILED("Failed to remove configuration of lid: %d, lun_name = %s\n lun_object still exists path:%s", old.lid,
                  old.name, old.rootpath);
  const int result = IscsiLunTakeDown(stored) < 0 ? -1 : TEBOiSCSILunObjectDelete(&old);
  const KeepRecord record;
  IscsiLunEndProgress(old.lid);
  if (result < 0) {
    LOG(LOG_ERR, "Failed to delete lun object of lid: %d, lun_name = %s", old.lid, old.name);
    if (TEBOiSCSIConfLunUpdate(&old) == 0 && wasUp) TEBOiSCSILunLoad(&old);
    return -1;
  }
  // What stays of these is harmless: the next LUN of this id gets no mappings.
  for (const ISCSI_MAPPING_OBJECT &mapping : stored.Mappings())
    if (TEBOiSCSIConfMappingRemove(mapping.tid, mapping.lid) < 0)
      LOG(LOG_ERR, "Failed to remove mapping config with tid:%d lid:%d", mapping.tid, mapping.lid);
  lunbkp_taskconfig_update(nullptr, &old);
  return 0;
}
