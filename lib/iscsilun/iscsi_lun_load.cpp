#include "common/common.h"

#include <tebosdk/iscsikernel.h>

#include "common/iscsi/iscsi_targets.h"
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
  IscsiHeldTarget held(target.tid);  // nobody takes a right away between its reading and its use
  IscsiMasking masking(target.tid);
  if (!held.IsRead() || !masking) return FAILED("Failed to load ACL list of tid:%d iqn:%s", target.tid, target.iqn);
  return held.Get() ? TEBOiSCSILIOMappingAdd(held.Get(), &lun, number, &masking.get) : 0;
}

// The newer kernel keeps the target with its other LUNs, and opens it again at once.
int DisallowTarget(ISCSI_TARGET_STRUCT *target) { return TEBOiSCSILIOTargetDisallow(target); }

// One that was removed from the settings while it came into the kernel goes again.
int Check(ISCSI_MAPPING_OBJECT &mapping) {
  const IscsiConf now(
      {.flags = ISCSI_LOAD_MAPPINGS | ISCSI_BY_TID | ISCSI_BY_LID, .tid = mapping.tid, .lid = mapping.lid});
  return now && now.mapping_count == 0 ? TEBOiSCSIMappingUnload(mapping.tid, mapping.lid, &mapping) : 0;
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
  if (CheckIscsiName(*lun, *stored.Lun()) < 0) return -1;
  if (TEBOiSCSIIETLIOSupport() == ISCSI_LIO && TEBOiSCSILIOLunLoad(stored.Lun()) < 0)
    return FAILED("Failed to add lun lid: %d :%s AS HBA in LIO", lun->lid, lun->name);
  for (ISCSI_MAPPING_OBJECT &mapping : stored.Mappings())
    if (TEBOiSCSITargetStatusGet(mapping.tid, mapping.target_record) != 0 &&
        (Show(*mapping.target_record, *stored.Lun(), mapping.lun) < 0 || Check(mapping) < 0))
      LOG(LOG_ERR, "Failed to add mapping into target of lio, tid: %d lid: %d", mapping.tid, mapping.lid);
  return 0;
}

int TEBOiSCSILunUnLoad(ISCSI_LUN_STRUCT *lun) {
  if (!lun) return FAIL(kErrBadParameter, "Bad parameters");
  IscsiStoredLun stored(lun->lid);
  if (!stored) return FAILED("Failed to get configuration of lid: %d, lun_name = %s", lun->lid, lun->name);
  if (CheckIscsiName(*lun, *stored.Lun()) < 0) return -1;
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
  const auto close = TEBOiSCSIIETLIOSupport() == ISCSI_IET ? TEBOiSCSITargetUnload : DisallowTarget;
  for (const ISCSI_MAPPING_OBJECT &mapping : stored.Mappings()) {
    ISCSI_TARGET_STRUCT *target = mapping.target_record;
    if (!(TEBOiSCSITargetStatusGet(target->tid, target) & kIscsiOpen)) continue;
    const int result = close(target);
    states[target->tid] = result < 0 ? -1 : 1;
  }
  return 0;
}

int TEBOiSCSILunAssociateTargetEnable(int states[ISCSI_MAX_TID + 1], int lid) {
  if (!states || lid < 1 || lid > ISCSI_MAX_LID) return FAIL(kErrBadParameter, "Bad parameters");
  // The LUN first: initiators look for their disks as soon as a target opens.
  IscsiStoredLun stored(lid);
  const int result = stored ? TEBOiSCSILunLoad(stored.Lun()) : FAILED("Failed to load configuration, lid:%d", lid);
  // By the marks alone: a target may have lost the LUN meanwhile, or been switched off, or all have been.
  IscsiConf conf({.flags = ISCSI_LOAD_TARGETS});
  if (!conf) return -1;
  const KeepRecord record;
  const bool isIet = TEBOiSCSIIETLIOSupport() == ISCSI_IET;
  for (ISCSI_TARGET_STRUCT &target : conf.Targets()) {
    const int tid = target.tid;
    if (tid < 1 || tid > ISCSI_MAX_TID || states[tid] != 1 || !target.enabled) continue;
    if (!isIet && TEBOiSCSITargetStatusGet(tid, &target) == 0) continue;
    if ((isIet ? TEBOiSCSITargetEnable(&target) : TEBOiSCSILIOTargetAllow(&target)) < 0)
      LOG(LOG_ERR, "Failed to Re-Enalbe tid:%d", tid);
  }
  return result;
}
