/*
 * Brings planned partitions into the arrays of a flexible space. The actions are decided once,
 * from the space as it was at the start, and both passes walk the same list. All healing is
 * started before the first wait, and no array is reshaped or made until the healed ones are in the
 * wanted state with their new members intact. Steps that succeeded are not undone when a later one
 * fails.
 */
#include "common/common.h"

#include <tebosdk/steps/spacechange.h>

#include "spacechange/spacechange_internal.h"

namespace {

// Two passes: first lost members are replaced and mirrors become RAID 5, then arrays are reshaped and made.
class Change {
 public:
  explicit Change(const SPACE_ADD_DISK_INPUT &request) : request_(request), space_(*request.space) {}
  // Runs however Run ends, so bad sector remapping doesn't stay on for arrays made here.
  ~Change() {
    for (const char *path : remapped_) {
      LOG(LOG_ERR, "close bad sector of RAID: %s", path);
      RAIDBadSectorRemap(path, 0);
    }
  }
  Change(const Change &) = delete;
  Change &operator=(const Change &) = delete;

  int Run(SPACE_PARTITION_LIST *plan);

 private:
  int Heal(const SPACE_RAID_ACTION &action);
  int Grow(const SPACE_RAID_ACTION &action);
  int AddMirror(const SPACE_RAID_ACTION &action);
  int BecomeRaid5(const SPACE_RAID_ACTION &action);
  int AddRaid(const SPACE_RAID_ACTION &action);

  const SPACE_ADD_DISK_INPUT &request_;
  SPACE_INFO &space_;
  // The first two are lists of paths for the progress messages; the last holds the arrays whose
  // remapping the destructor has to switch off.
  StringList healed_, grown_, remapped_;
};

bool IsForSecondPass(const SPACE_RAID_ACTION &action) {
  return action.action == SPACE_TASK_CREATE || action.action == SPACE_TASK_ADD_DISK;
}

int Change::AddMirror(const SPACE_RAID_ACTION &action) {
  if (WidenRaid(request_, action.mdPath, action.devices) == 0) return 0;
  return FAILED("Failed to migrate Basic to RAID 1: [%s]", action.mdPath);
}

int Change::BecomeRaid5(const SPACE_RAID_ACTION &action) {
  const RaidInfo raid = ReadRaidOf(action.mdPath);
  if (!raid) return -1;
  // Picks the member in sync with the lowest slot, other than the new device. If slot 0 is faulty
  // and 1 and 2 are in sync, it is 1. The status must match exactly, so a member with any further
  // flag is passed over.
  const RAID_DISK *first = nullptr;
  for (const RAID_DISK &member : Each(raid->disks))
    if (member.status == RAID_DISK_IN_SYNC && strcmp(member.path, action.devices->items[0]) != 0 &&
        (!first || member.slot < first->slot))
      first = &member;
  if (!first) return FAIL(kErrNoDisk, "%s has no member in sync", raid->path);
  const SPACE_RAID5_MIGRATION migration = {&space_, raid.get(), first->path, action.devices->items[0],
                                           request_.progress};
  if (TEBOSpaceMigrateRAID1To5(&migration) == 0) return 0;
  return FAILED("Failed to migrate RAID 1 to RAID 5: [%s] with disk [%s]", action.mdPath, action.devices->items[0]);
}

int Change::Heal(const SPACE_RAID_ACTION &action) {
  switch (action.action) {
    case SPACE_TASK_ADD_MIRROR:
      return AddMirror(action);
    case SPACE_TASK_RAID1_TO_RAID5:
      return BecomeRaid5(action);
    case SPACE_TASK_REPAIR:
      if (TEBOSpaceRAIDAddDisk(&request_, action.mdPath, action.devices) == 0) return 0;
      return FAILED("Failed to add disk into RAID: %s", action.mdPath);
    default:
      return FAIL(kErrBadParameter, "unknown task: %d", action.action);
  }
}

int Change::AddRaid(const SPACE_RAID_ACTION &action) {
  // Protection against two failures needs at least 4 partitions, two of them for parity; otherwise
  // 2 are enough.
  const int least = space_.protection == 2 ? 4 : 2;
  if (action.devices->count < least) return FAIL(kErrBadParameter, "Partition counts should >= %d", least);
  StringList paths;
  if (TEBOSpacePathUnusedGet(SPACE_UNUSED_RAID, 1, &paths.get) < 0 || paths.size() == 0)
    return FAILED("Failed to get unused RAID path for creating RAID-0");
  const char *path = paths[0];
  if (TEBOSpaceExpandByCreateRAID(&space_, path, action.level, action.devices) < 0)
    return FAILED("Failed to create RAID 5 to expand");
  LOG(LOG_ERR, "open bad sector of RAID: %s", path);
  // Remembered only if it was switched on, so that the destructor doesn't touch other arrays.
  if (RAIDBadSectorRemap(path, 1) == 0) remapped_.Push(path);
  grown_.Push(path);
  return 0;
}

int Change::Grow(const SPACE_RAID_ACTION &action) {
  if (action.action == SPACE_TASK_CREATE) return AddRaid(action);
  if (WidenRaid(request_, action.mdPath, action.devices) < 0)
    return FAILED("Failed to expand RAID [%s] by add disks", action.mdPath);
  grown_.Push(action.mdPath);
  return 0;
}

int Change::Run(SPACE_PARTITION_LIST *plan) {
  // With protection 2 an array may go on while degraded, since it can still lose a disk; with 1 it
  // has to be whole again.
  const int wanted = space_.protection == 2 ? kWorking : RAID_NORMAL;
  Actions actions;
  if (TEBOSpaceRAIDActionDecide(SPACE_TASK_ADD_DISK, &space_, plan, Out(actions)) < 0)
    return FAILED("Failed to decide partition");
  for (const SPACE_RAID_ACTION &action : Each(actions)) {
    if (IsForSecondPass(action)) continue;
    if (Heal(action) < 0) return -1;
    healed_.Push(action.mdPath);
  }
  NotifyAddDiskProgressMultiDev(&request_, kStepRebuild, healed_.get);
  // The end of a rebuild doesn't prove that it worked, so the new members are checked as well.
  for (const SPACE_RAID_ACTION &action : Each(actions))
    if (!IsForSecondPass(action) &&
        (WaitForRaid(action.mdPath, wanted) < 0 || CheckMembers(action.mdPath, action.devices) < 0))
      return -1;
  for (const SPACE_RAID_ACTION &action : Each(actions))
    if (IsForSecondPass(action) && Grow(action) < 0) return -1;
  NotifyAddDiskProgressMultiDev(&request_, kStepReshape, grown_.get);
  // Saved before the wait, because new arrays belong to the space even while their parity is still
  // being built.
  if (Dump(space_) < 0) return -1;
  // The new room is there, whatever becomes of the parity.
  for (const char *path : grown_)
    if (WaitForRaid(path, wanted) < 0) break;
  return 0;
}

}  // namespace

int TEBOSpaceVXRAddPartition(const SPACE_ADD_DISK_INPUT *request, SPACE_PARTITION_LIST *plan) {
  if (!request || !request->space || !plan) return FAIL(kErrBadParameter, "bad parameters");
  const int protection = request->space->protection;
  if (protection != 1 && protection != 2)
    return FAIL(kErrBadParameter, "redundant disk count (%d) should be 1 or 2", protection);
  // The temporary is destroyed at the end of this statement, so remapping is off again before the
  // caller gets the answer.
  return Change(*request).Run(plan);
}
