// What holds the data of a LUN: files on a volume, or a space.
#include "common/common.h"

#include <tebosdk/iscsikernel.h>
#include <tebosdk/spacechange.h>

#include "common/iscsi/iscsi_luns.h"
#include "common/spaces/space_records.h"
#include "iscsilun/iscsilun_internal.h"

namespace {

// 1 with the LUN's space, 0 when it is gone. Another device may have come to its path: what isn't the LUN's stays alone.
int SpaceOf(const ISCSI_LUN_STRUCT &lun, const char *name, SpaceInfo &space, Place caller) {
  const int found = TEBOSpaceInfoGet(lun.rootpath, Out(space));
  if (found != 1 || (space->referenceType == SPACE_REF_ISCSI && strcmp(space->reference, name) == 0)) return found;
  return FAIL_AT(caller, kErrConflict, "Space %s belongs to %s, not to lun %s", lun.rootpath, space->reference, name);
}

// Other processes learn of it while it runs.
class SpaceTask {
 public:
  SpaceTask(int task, const char *name) : task_(TEBOSpaceBuildFileObjAlloc()) {
    constexpr int kStep = 14, kBlockLun = 2;
    if (!task_ || TEBOSpaceBuildFileObjInit(0, task, kStep, name, kBlockLun, SPACE_DEV_RAID, task_.get()) < 0 ||
        TEBOSpaceBuildFileSet(task_.get()) < 0)
      LOG(LOG_ERR, "Failed to announce the removal of %s", name);
  }
  ~SpaceTask() {
    const KeepRecord record;
    if (task_) TEBOSpaceBuildFileRemove(task_.get());
  }
  SpaceTask(const SpaceTask &) = delete;
  SpaceTask &operator=(const SpaceTask &) = delete;

 private:
  BuildTasks task_;
};

int DeleteSpace(const ISCSI_LUN_STRUCT &lun, Place caller = Here()) {
  constexpr int kDelete = 3, kUndeploy = 18;
  SpaceInfo space;
  const bool hasGroups = TLIBCSupportRAIDGroup() == 1;
  const int found = SpaceOf(lun, lun.name, space, caller);
  if (found < 0) return -1;
  if (found == 0)
    return hasGroups ? FAIL_AT(caller, kErrNotFound, "There is no space %s of lun %s", lun.rootpath, lun.name) : 0;
  if (hasGroups && !space->vg) {
    const SpaceTask task(kUndeploy, lun.name);
    SPACE_UNUSED_DEPLOY_INPUT request = {};
    request.path = lun.rootpath;
    return TEBOSpaceUnusedRAIDUnDeploy(&request, nullptr, 0) == 0
               ? 0
               : FAILED_BY("failed to undeploy unused space [%s] ", lun.rootpath);
  }
  const SpaceTask task(kDelete, lun.name);
  return TEBOSpaceDelete(space->path) == 0 ? 0
                                           : FAILED("Failed to remove space [%s] for lun [%s]", lun.rootpath, lun.name);
}

}  // namespace

int TEBOiSCSILunObjectCreate(ISCSI_LUN_STRUCT *lun) {
  if (!lun) return FAIL(kErrBadParameter, "Bad parameters");
  switch (lun->type) {
    case ISCSI_LUN_FILE:
      return TEBOiSCSIFileCreate(lun) == 0
                 ? 0
                 : FAILED("Failed to create target file, Update file progress to ISCSI_FINISH");
    case ISCSI_LUN_BLOCK:
      return 0;
    default:
      return FAIL(kErrBadParameter, "Failed to Create Lun Object. None Supported Device Type: %d", lun->type);
  }
}

int TEBOiSCSILunObjectDelete(ISCSI_LUN_STRUCT *lun) {
  if (!lun) return FAIL(kErrBadParameter, "Bad parameters");
  if (lun->type == ISCSI_LUN_BLOCK) return DeleteSpace(*lun);
  if (lun->type != ISCSI_LUN_FILE) return 0;
  if (lun->vaai) return TEBOiSCSIVAAIFileRemove(lun, 0) == 0 ? 0 : FAILED("Failed to delete vaai lun file");
  return TEBOiSCSIFileRemove(lun) == 0 ? 0 : FAILED("Failed to delete target file");
}

int TEBOiSCSILunSpaceCheck(ISCSI_LUN_STRUCT *lun, const ISCSI_LUN_STRUCT *old, uint32_t changes) {
  const AsRoot root;
  if (!lun || !old) return FAIL(kErrBadParameter, "Bad parameters");
  if (old->type == ISCSI_LUN_BLOCK && (changes & ISCSI_LUN_RENAMED)) {
    SpaceInfo space;
    if (SpaceOf(*lun, old->name, space, Here()) != 1)
      return FAILED("failed to get space info: %s for lun name: %s", lun->rootpath, lun->name);
    if (AnnounceIscsiLunName(lun->lid, lun->name) < 0) return -1;
    if (TEBOSpaceReferencePathChg(space.get(), lun->name, 1) == 0) return 0;
    const KeepRecord record;
    SpaceInfo now;
    if (SpaceOf(*lun, old->name, now, Here()) == 1) ForgetIscsiLunNextName(lun->lid);  // it has its old name
    return -1;
  }
  if (old->type != ISCSI_LUN_FILE || !(changes & ISCSI_LUN_GROWN)) return 0;
  // A file that is missing would be made anew, and initiators would get a blank disk.
  ISCSI_LUN_STRUCT before = *lun;
  before.bytes = old->bytes;
  if (IscsiLunAllPieces(before).empty()) return -1;
  TEBOiSCSIProgressFileBuildUpdate(lun->lid, ISCSI_STEP_GROW);
  if (TEBOiSCSIFileCreate(lun) < 0) return FAILED("Failed to create iSCSI lid: %d, lun: %s", lun->lid, lun->name);
  // On a full volume it is as large as it can be.
  if (lun->bytes <= old->bytes) return FAIL(kErrNoSpace, "No room for lid: %d, lun: %s to grow", lun->lid, lun->name);
  return IscsiLunSyncFolder(*lun);
}
