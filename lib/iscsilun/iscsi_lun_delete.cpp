#include "common/common.h"

#include "common/iscsi/iscsi_targets.h"
#include "iscsilun/iscsilun_internal.h"

// The kernel goes first: a LUN that the settings don't have keeps its number and its name there, and nobody takes it out.
// Then the settings: what is left by an interruption is a LUN that nobody knows, whole, never a record without its data.
int IscsiLunDelete(int lid, const IscsiLunJudge &isMeant, const std::function<int(ISCSI_LUN_STRUCT &)> &removeData,
                   Place caller) {
  const IscsiLunHold hold(lid, caller);
  if (!hold) return -1;
  IscsiStoredLun stored(lid);
  if (!stored.IsRead()) return FAILED("Failed to get configuration of lid: %d", lid);
  if (!stored || !isMeant(*stored.Lun())) return 1;
  ISCSI_LUN_STRUCT &lun = *stored.Lun();
  IscsiLunDropCopies(lun);
  const bool wasUp = IscsiLunIsUp(stored);
  const bool isForgotten = IscsiLunTakeDown(stored) == 0 && TEBOiSCSIConfLunRemove(&lun) == 0;
  const int result = isForgotten ? removeData(lun) : -1;
  const KeepRecord record;
  IscsiLunEndProgress(lid);
  if (result < 0) {
    LOG(LOG_ERR, "Failed to remove %s of lid: %d, lun_name = %s\n lun_object still exists path:%s",
        isForgotten ? "lun object" : "configuration", lid, lun.name, lun.rootpath);
    if ((!isForgotten || TEBOiSCSIConfLunUpdate(&lun) == 0) && wasUp) TEBOiSCSILunLoad(&lun);
    return -1;
  }
  // What stays of these is harmless: the next LUN of this id gets no mappings.
  for (const ISCSI_MAPPING_OBJECT &mapping : stored.Mappings())
    if (TEBOiSCSIConfMappingRemove(mapping.tid, lid) < 0)
      LOG(LOG_ERR, "Failed to remove mapping config with tid:%d lid:%d", mapping.tid, lid);
  return 0;
}

int TEBOiSCSILunDelete(ISCSI_LUN_STRUCT *lun) {
  const AsRoot root;
  if (!lun) return FAIL(kErrBadParameter, "Bad parameters");
  Fd volume;
  const auto isMeant = [lun, &volume](const ISCSI_LUN_STRUCT &stored) {
    if (CheckIscsiName(*lun, stored) < 0) return false;
    if (stored.type != ISCSI_LUN_FILE) return true;
    volume = Open(stored.rootpath, O_PATH | O_DIRECTORY);  // so that it stays mounted
    // Its files would come back with the volume.
    if (IsIscsiVolumeMounted(stored.rootpath)) return true;
    return FAIL(kErrNotFound, "%s isn't mounted", stored.rootpath), false;
  };
  const auto remove = [](ISCSI_LUN_STRUCT &stored) {
    return TEBOiSCSILunObjectDelete(&stored) < 0 ? -1 : (lunbkp_taskconfig_update(nullptr, &stored), 0);
  };
  return IscsiLunDelete(lun->lid, isMeant, remove) == 0 ? 0 : FAILED("Failed to delete lid: %d", lun->lid);
}
