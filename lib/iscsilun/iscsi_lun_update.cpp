#include "common/common.h"

#include <tebosdk/iscsikernel.h>

#include "common/iscsi/iscsi_luns.h"
#include "iscsilun/iscsilun_internal.h"

namespace {

// Refuses what can't be done before anything is touched.
int Judge(const ISCSI_LUN_STRUCT &lun, const ISCSI_LUN_STRUCT &old, uint32_t changes, Place caller) {
  if (changes & ISCSI_LUN_RENAMED) {
    if (!IsIscsiLunName(lun.name)) return FAIL_AT(caller, kErrBadParameter, "No name for a LUN: %s", lun.name);
    const int count = TEBOiSCSIIsLunNameExist(lun.name);
    if (count != 0) return count < 0 ? -1 : FAIL_AT(caller, kErrExists, "Lun name:%s  exists already", lun.name);
  }
  if (strcmp(lun.rootpath, old.rootpath) != 0 && !IscsiLunIsPlaced(lun))
    return FAIL_AT(caller, kErrBadParameter, "No place for a LUN: %s", lun.rootpath);
  if (old.vaai && (changes & ISCSI_LUN_MOVED))
    return FAIL_AT(caller, kErrNotSupported, "The data of LUN %s is in the pool of %s", old.name, old.rootpath);
  const bool needsRoom = changes & (ISCSI_LUN_MOVED | ISCSI_LUN_GROWN);
  return needsRoom && TEBOiSCSIPathCheck(&lun, &old, changes) != 1
             ? FAILED("No place for lid:%d on %s", lun.lid, lun.rootpath)
             : 0;
}

// The kernel serves a file that grows as it is; a device over files, or a map, is taken in anew. It also learns of the size
// when only it has missed the last growth.
std::string GrowingObject(const ISCSI_LUN_STRUCT &lun, const ISCSI_LUN_STRUCT &old, uint32_t changes) {
  char object[PATH_MAX];
  uint64_t there = 0;
  const bool oneFile = ((lun.bytes - 1) >> IscsiPieceShift(lun)) == 0;
  // What an unfinished file lacks is filled with zeros, but initiators may write there.
  return (changes | ISCSI_LUN_GROWN) == ISCSI_LUN_GROWN && oneFile && !lun.vaai && old.type == ISCSI_LUN_FILE &&
                 TEBOiSCSILunSizeGet(&old, &there) == 0 && there >= old.bytes &&
                 TEBOiSCSIIETLIOSupport() == ISCSI_LIO && TEBOiSCSILIOLunHbaPath(&old, object, sizeof object) == 0 &&
                 ReadFile(std::string(object) + "/info").value_or("").find("File: " + IscsiLunFile(old) + " ") !=
                     std::string::npos
             ? object
             : "";
}

// Writes what the LUN is now. When that fails, all is as it was.
int Commit(ISCSI_LUN_STRUCT &lun, const ISCSI_LUN_STRUCT &old, uint32_t changes) {
  ISCSI_LUN_STRUCT before = old;
  const bool isMade = TEBOiSCSILunSpaceCheck(&lun, &old, changes) == 0,
             isStored = isMade && TEBOiSCSIConfLunUpdate(&lun) == 0;
  if (isStored && lunbkp_taskconfig_update(&lun, &old) == 0) {
    if (old.type == ISCSI_LUN_BLOCK) ForgetIscsiLunNextName(lun.lid);
    return 0;
  }
  const KeepRecord record;
  LOG(LOG_ERR, "Failed to update lun configuration, lid:%d", lun.lid);
  if (isStored) lunbkp_taskconfig_update(&before, &lun);
  if (TEBOiSCSIConfLunUpdate(&before) < 0)
    LOG(LOG_ERR, "Failed to rollback lun config: lid:%d name:%s", lun.lid, old.name);
  if (isMade && old.type == ISCSI_LUN_BLOCK && TEBOiSCSILunSpaceCheck(&before, &lun, changes) == 0)
    ForgetIscsiLunNextName(lun.lid);
  return -1;
}

// New files first, then the settings, then the old files go. Whatever the settings have in the end stays; when nobody can
// tell, all does.
int MoveFiles(ISCSI_LUN_STRUCT &lun, const ISCSI_LUN_STRUCT &old, uint32_t changes) {
  if ((changes & ISCSI_LUN_RENAMED) && NoteIscsiLunNames(lun.lid, {old.name, lun.name}) < 0) return -1;
  TEBOiSCSIProgressFileBuildUpdate(lun.lid, ISCSI_STEP_COPY);
  if ((changes & ISCSI_LUN_MOVED ? TEBOiSCSIFileCopy(&lun, &old) : TEBOiSCSIFileRename(&lun, &old)) < 0) return -1;
  IscsiLunMark(old);
  const int result = Commit(lun, old, changes);
  const KeepRecord record;
  IscsiStoredLun stored(lun.lid);
  if (!stored) return result;
  const ISCSI_LUN_STRUCT &now = *stored.Lun(), &other = IscsiLunFile(now) == IscsiLunFile(lun) ? old : lun;
  IscsiLunDropMarks(now);  // first: what is marked counts as left over
  if (TEBOiSCSIFileRemove(&other) < 0)
    return LOG(LOG_ERR, "Files of LUN %s are left on %s", other.name, other.rootpath), result;
  IscsiLunDropCopies(now);  // of earlier changes that were killed
  ForgetIscsiLunNextName(lun.lid);
  return result;
}

// A process that was killed while it changed a LUN, with all that it had started, has left the LUN's targets closed.
// They are opened again, but for those of LUNs that other processes are changing now.
void OpenForgotten(IscsiStoredLun &lun) {
  if (!lun) return;
  const auto isChanged = [&lun](int lid) {
    return lid != lun.Lun()->lid && ChangeLock(IscsiLunLock(lid), 0).Code() != 0;
  };
  for (const int lid : IscsiLunsWithClosedTargets())
    if (!isChanged(lid)) IscsiLunOpenClosedTargets(lid);
  if (TEBOiSCSIIETLIOSupport() != ISCSI_LIO) return;
  for (const ISCSI_MAPPING_OBJECT &mapping : lun.Mappings()) {
    const ISCSI_TARGET_STRUCT &target = *mapping.target_record;
    if (!target.enabled || TEBOiSCSITargetStatusGet(target.tid, &target) != kIscsiLoaded) continue;
    IscsiConf conf({.flags = ISCSI_LOAD_MAPPINGS | ISCSI_BY_TID, .tid = target.tid});
    bool isWaiting = !conf;
    for (const ISCSI_MAPPING_OBJECT &other : conf.Mappings()) isWaiting = isWaiting || isChanged(other.lid);
    if (!isWaiting) TEBOiSCSILIOTargetAllow(&target);
  }
}

}  // namespace

int TEBOiSCSILunUpdate(ISCSI_LUN_STRUCT *lun) {
  const AsRoot asRoot;
  if (!lun) return FAIL(kErrBadParameter, "Bad parameters");
  IscsiLunHold hold(lun->lid);
  if (!hold) return -1;
  IscsiStoredLun stored(lun->lid);
  return stored ? IscsiLunUpdate(hold, stored, *lun) : FAILED("Failed, there is no lun record, lid:%d", lun->lid);
}

int IscsiLunUpdate(IscsiLunHold &hold, IscsiStoredLun &stored, ISCSI_LUN_STRUCT &lun) {
  const ISCSI_LUN_STRUCT &old = *stored.Lun();
  // What a LUN is made of stays.
  lun.type = old.type, lun.vaai = old.vaai, lun.bkp_obj = old.bkp_obj, lun.blocksize = old.blocksize;
  uint32_t changes = 0;
  if (TEBOiSCSIConfLunStatusCheck(&lun, &old, &changes) < 0)
    return FAILED("Failed to get lun status difference, lid:%d", lun.lid);
  if (Judge(lun, old, changes, Here()) < 0) return -1;

  const std::string growing = GrowingObject(lun, old, changes);
  const bool isOtherDevice = strcmp(lun.rootpath, old.rootpath) != 0;
  IscsiLunBeginProgress(lun, old, ISCSI_STEP_UPDATE);
  int result = growing.empty() && (changes || isOtherDevice) ? hold.TakeAway(stored) : 0;
  if (result == 0)
    result = old.type == ISCSI_LUN_FILE && (changes & (ISCSI_LUN_MOVED | ISCSI_LUN_RENAMED))
                 ? MoveFiles(lun, old, changes)
                 : Commit(lun, old, changes);
  IscsiLunEndProgress(lun.lid);
  if (result == 0 && !growing.empty() && TEBOiSCSIIsDirectory(growing.c_str(), nullptr)) {
    const AsRoot root;
    const std::string size = Format("fd_dev_size=%llu\n", static_cast<unsigned long long>(lun.bytes));
    if (!WriteInto(growing + "/control", size))
      result = FAIL(kErrWrite, "Failed to grow %s, errno=%m", growing.c_str());
  }
  if (result < 0 || hold.BringBack() < 0) return -1;
  // A target that came into the kernel meanwhile has missed it.
  const KeepRecord record;
  IscsiStoredLun now(lun.lid);
  const auto isMissed = [](const ISCSI_MAPPING_OBJECT &mapping) {
    return TEBOiSCSITargetStatusGet(mapping.tid, mapping.target_record) != 0 &&
           TEBOiSCSIMappingStatusGet(mapping.tid, mapping.lid, &mapping) == 0;
  };
  bool missed = false;
  for (const ISCSI_MAPPING_OBJECT &mapping : now.Mappings()) missed = missed || isMissed(mapping);
  if (missed) TEBOiSCSILunLoad(now.Lun());
  OpenForgotten(now);
  return 0;
}
