#include "common/common.h"

#include "iscsilun/iscsilun_internal.h"

namespace {

// Makes the first file, still empty. It is there before the settings tell of the LUN, and it was nobody's: a new LUN never
// shows the data of an older one.
int ClaimFile(const ISCSI_LUN_STRUCT &lun, Place caller) {
  if (IscsiLunCheckFiles(&lun, caller) < 0 || IscsiLunVolumeType(lun, caller) < 0 || TEBOiSCSIMkdir(lun.rootpath) < 0)
    return -1;
  const AsRoot root;
  const std::string path = IscsiLunFile(lun);
  const Fd file = Open(path.c_str(), O_WRONLY | O_CREAT | O_NOFOLLOW | O_NONBLOCK, 0600);
  struct stat status;
  if (!file || fstat(file.Get(), &status) != 0)
    return FAIL_AT(caller, kErrQuery, "Failed to touch %s, errno=%m", path.c_str());
  if (!S_ISREG(status.st_mode) || status.st_size != 0)
    return FAIL_AT(caller, kErrExists, "%s holds another disk", path.c_str());
  return IscsiLunSyncFolder(lun, caller);
}

void GiveBackFile(const ISCSI_LUN_STRUCT &lun) {
  const KeepRecord record;
  const AsRoot root;
  if (lun.type == ISCSI_LUN_FILE) unlink(IscsiLunFile(lun).c_str());
}

// A LUN whose creation was killed has no data yet: a caller that asks for it again means that one. 1 with its id in the
// record.
int FindUnfinished(ISCSI_LUN_STRUCT &lun) {
  IscsiConf conf({.flags = ISCSI_LOAD_LUNS | ISCSI_BY_LUN_NAME, .lun_name = lun.name});
  if (!conf) return -1;
  for (const ISCSI_LUN_STRUCT &there : conf.Luns()) {
    if (there.type != ISCSI_LUN_FILE || there.bkp_obj != lun.bkp_obj || there.vaai != lun.vaai ||
        strcmp(there.rootpath, lun.rootpath) != 0 || ChangeLock(IscsiLunLock(there.lid), 0).Code() != 0)
      continue;
    const Fd file = Open(IscsiLunFile(there).c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
    struct stat status;
    if (!file || fstat(file.Get(), &status) != 0 || !S_ISREG(status.st_mode) || status.st_size != 0) continue;
    lun.lid = there.lid;
    return 1;
  }
  return 0;
}

// Takes the lowest free id, and writes the settings under it.
int Register(ISCSI_LUN_STRUCT &lun, std::optional<IscsiLunHold> &hold, Place caller) {
  constexpr int kPatience = 30;
  const AsRoot root;
  const ChangeLock lock(IscsiLunLock(0), kPatience);  // of all that choose an id or a name
  if (lock.Code()) return FAIL_AT(caller, lock.Code(), "Failed to lock the settings of LUNs, errno=%m");
  IscsiLunForgetDeadProgress();  // also of a LUN that was whole when its creation was killed
  const int count = TEBOiSCSIIsLunNameExist(lun.name);
  if (count < 0) return -1;
  if (count > 0 && lun.type == ISCSI_LUN_FILE && FindUnfinished(lun) == 1) {
    hold.emplace(lun.lid);
    return *hold ? TEBOiSCSIConfLunUpdate(&lun) : -1;
  }
  if (count > 0) return FAIL_AT(caller, kErrExists, "Lun name:%s  exists already", lun.name);
  const int lid = lun.lid = TEBOiSCSIUnusedLIDFind();
  if (lid < 1) return FAILED("Failed to get unused lid");
  if (lun.type == ISCSI_LUN_FILE && ClaimFile(lun, caller) < 0) return -1;
  hold.emplace(lid);
  lun.lid = 0;
  const int result = TEBOiSCSIConfLunAdd(&lun);
  if (result == 0 && lun.lid == lid) return 0;
  // A LUN came back with its volume meanwhile, and has the id.
  ISCSI_LUN_STRUCT claimed = lun;
  claimed.lid = lid;
  GiveBackFile(claimed);
  hold.emplace(lun.lid);
  if (result < 0) return FAILED("Failed to add lun configuration, lid:%d", lid);
  if (lun.type != ISCSI_LUN_FILE || ClaimFile(lun, caller) == 0) return 0;
  const KeepRecord record;
  TEBOiSCSIConfLunRemove(&lun);
  return -1;
}

}  // namespace

int TEBOiSCSILunCreate(ISCSI_LUN_STRUCT *lun) {
  const AsRoot root;
  if (!lun || !IscsiLunIsPlaced(*lun)) return FAIL(kErrBadParameter, "Bad parameters");
  std::optional<IscsiLunHold> hold;
  if (Register(*lun, hold, Here()) < 0) return -1;
  if (lun->type == ISCSI_LUN_FILE) IscsiLunBeginProgress(*lun, *lun, ISCSI_STEP_CREATE);
  if (TEBOiSCSILunObjectCreate(lun) == 0) return IscsiLunEndProgress(lun->lid), 0;
  const KeepRecord record;
  TEBOiSCSIProgressFileBuildUpdate(lun->lid, ISCSI_STEP_FAILED);
  LOG(LOG_ERR, "Failed to create lun, lid:%d", lun->lid);
  if (TEBOiSCSIConfLunRemove(lun) < 0)
    LOG(LOG_ERR, "Failed to RollBack lun configuration, lid:%d", lun->lid);
  else if (lun->type == ISCSI_LUN_FILE)
    TEBOiSCSIFileRemove(lun);
  IscsiLunEndProgress(lun->lid);
  return -1;
}
