#include <tebosdk/iscsikernel.h>

#include "iscsilun/iscsilun_internal.h"

namespace {

constexpr int kLoaded = 12;

// The LUN's folder in the kernel, also of one that was left half-made.
bool HasObject(const ISCSI_LUN_STRUCT &lun) {
  char object[PATH_MAX];
  return TEBOiSCSIIETLIOSupport() == ISCSI_LIO && TEBOiSCSILIOLunHbaPath(&lun, object, sizeof object) == 0 &&
         TEBOiSCSIIsDirectory(object, nullptr);
}

int Show(ISCSI_TARGET_STRUCT &target, const ISCSI_LUN_STRUCT &lun, int number) {
  if (TEBOiSCSIIETLIOSupport() == ISCSI_IET)
    return TEBOiSCSIIETIsLunAlive(target.tid, number) ? 0 : TEBOiSCSIIETLunMappingAdd(&target, &lun, number);
  IscsiMasking masking(target.tid);
  return masking ? TEBOiSCSILIOMappingAdd(&target, &lun, number, &masking.get)
                 : FAILED("Failed to load ACL list of tid:%d iqn:%s", target.tid, target.iqn);
}

}  // namespace

IscsiStoredLun::IscsiStoredLun(int lid) : IscsiConf({.flags = ISCSI_LOAD_ALL | ISCSI_BY_LID, .lid = lid}) {
  if (!IscsiConf::operator bool()) return;
  if (!Lun()) RECORD(kErrNotFound);
  for (ISCSI_MAPPING_OBJECT &mapping : Mappings()) {
    if (mapping.target_record && mapping.tid >= 1 && mapping.tid <= ISCSI_MAX_TID) continue;
    IscsiRingFree(mapping);
    mapping_count--;
  }
}

bool IscsiLunIsUp(IscsiStoredLun &stored) {
  if (HasObject(*stored.Lun())) return true;
  for (const ISCSI_MAPPING_OBJECT &mapping : stored.Mappings())
    if (TEBOiSCSIMappingStatusGet(mapping.tid, mapping.lid, &mapping) != 0) return true;
  return false;
}

int IscsiLunTakeDown(IscsiStoredLun &stored) {
  for (ISCSI_MAPPING_OBJECT &mapping : stored.Mappings())
    if (TEBOiSCSIMappingUnload(mapping.tid, mapping.lid, &mapping) < 0)
      return FAILED("Failed to unload mapping tid:%d lid:%d", mapping.tid, mapping.lid);
  const ISCSI_LUN_STRUCT *lun = stored.Lun();
  return HasObject(*lun) && TEBOiSCSILIOLunUnload(lun) < 0
             ? FAILED("Failed to Unload Lun, lid:%d from TCM HBA", lun->lid)
             : 0;
}

int TEBOiSCSILunLoad(ISCSI_LUN_STRUCT *lun) {
  if (!lun) return FAIL(kErrBadParameter, "Bad parameters");
  IscsiStoredLun stored(lun->lid);
  if (!stored) return FAILED("Failed to get configuration of lid: %d, lun_name = %s", lun->lid, lun->name);
  if (TEBOiSCSIIETLIOSupport() == ISCSI_LIO && TEBOiSCSILIOLunLoad(stored.Lun()) < 0)
    return FAILED("Failed to add lun lid: %d :%s AS HBA in LIO", lun->lid, lun->name);
  for (const ISCSI_MAPPING_OBJECT &mapping : stored.Mappings())
    if (TEBOiSCSITargetStatusGet(mapping.tid, mapping.target_record) != 0 &&
        Show(*mapping.target_record, *stored.Lun(), mapping.lun) < 0)
      LOG(LOG_ERR, "Failed to add mapping into target of lio, tid: %d lid: %d", mapping.tid, mapping.lid);
  return 0;
}

int TEBOiSCSILunUnLoad(ISCSI_LUN_STRUCT *lun) {
  if (!lun) return FAIL(kErrBadParameter, "Bad parameters");
  IscsiStoredLun stored(lun->lid);
  if (!stored) return FAILED("Failed to get configuration of lid: %d, lun_name = %s", lun->lid, lun->name);
  return IscsiLunTakeDown(stored);
}

int TEBOiSCSILunStatusGet(int tid, int lid, const ISCSI_LUN_STRUCT *lun) {
  if (tid < 1 || tid > ISCSI_MAX_TID || lid < 1 || lid > ISCSI_MAX_LID)
    return FAIL(kErrBadParameter, "Bad parameters"), 0;
  switch (TEBOiSCSIIETLIOSupport()) {
    case ISCSI_IET: {
      IscsiConf conf({.flags = ISCSI_LOAD_MAPPINGS | ISCSI_BY_TID | ISCSI_BY_LID, .tid = tid, .lid = lid});
      if (!conf) return FAILED("Failed to get config"), 0;
      return conf.mapping_count && TEBOiSCSIIETIsLunAlive(tid, (*conf.Mappings().begin()).lun) ? kLoaded : 0;
    }
    case ISCSI_LIO:
      return lun ? (TEBOiSCSILIOLunIsLoad(lun) ? kLoaded : 0) : TEBOiSCSILIOLunStatusGet(lid);
    default:
      return 0;
  }
}

int TEBOiSCSILunAssociateTargetDisable(int states[ISCSI_MAX_TID + 1], int lid) {
  if (!states || lid < 1 || lid > ISCSI_MAX_LID) return FAIL(kErrBadParameter, "Bad parameters");
  IscsiStoredLun stored(lid);
  if (!stored) return FAILED("Failed to load configuration, lid:%d", lid);
  for (const ISCSI_MAPPING_OBJECT &mapping : stored.Mappings()) {
    ISCSI_TARGET_STRUCT *target = mapping.target_record;
    if (!(TEBOiSCSITargetStatusGet(target->tid, target) & kIscsiOpen)) continue;
    // The newer kernel keeps the target with its other LUNs, and opens it again at once.
    const int result =
        TEBOiSCSIIETLIOSupport() == ISCSI_LIO ? TEBOiSCSILIOTargetDisallow(target) : TEBOiSCSITargetUnload(target);
    states[target->tid] = result < 0 ? -1 : 1;
  }
  return 0;
}

int TEBOiSCSILunAssociateTargetEnable(int states[ISCSI_MAX_TID + 1], int lid) {
  if (!states || lid < 1 || lid > ISCSI_MAX_LID) return FAIL(kErrBadParameter, "Bad parameters");
  IscsiStoredLun stored(lid);
  if (!stored) return FAILED("Failed to load configuration, lid:%d", lid);
  // The LUN first: initiators look for their disks as soon as a target opens.
  const int result = TEBOiSCSILunLoad(stored.Lun());
  const KeepRecord record;
  for (const ISCSI_MAPPING_OBJECT &mapping : stored.Mappings()) {
    ISCSI_TARGET_STRUCT *target = mapping.target_record;
    if (states[target->tid] != 1 || !target->enabled) continue;  // somebody may have switched it off meanwhile
    const bool isLio = TEBOiSCSIIETLIOSupport() == ISCSI_LIO;
    if (isLio && TEBOiSCSITargetStatusGet(target->tid, target) == 0) continue;  // or all of them
    if ((isLio ? TEBOiSCSILIOTargetAllow(target) : TEBOiSCSITargetEnable(target)) < 0)
      LOG(LOG_ERR, "Failed to Re-Enalbe tid:%d", target->tid);
  }
  return result;
}
