/*
 * Decides which actions the arrays of a space need to take in the partitions of a plan.
 * TEBOSpaceRAIDActionDecide feeds the nodes of the plan to one Decision, which matches a node to
 * an array by partition number and appends actions to create, repair, migrate or widen it. Disks
 * that Take gives to an array leave the node, so what remains decides the next action, and the
 * caller's plan changes. New arrays get their paths at the end, in a single request.
 */
#include "common/common.h"

#include <tebosdk/disk.h>

#include "common/spaces/flexible_level.h"
#include "spacechange/spacechange_internal.h"

namespace {

enum { kTakeAll = -1 };

// Collects the actions for one space. Add is called once per plan node, and NameNewArrays after
// the last one; space_ is a reference, so the space must outlive the object.
class Decision {
 public:
  explicit Decision(const SPACE_INFO &space) : space_(space) {}
  int Add(SPACE_PARTITION_LIST &node);
  int NameNewArrays();

  Actions actions;

 private:
  int AddNewArray(const SPACE_PARTITION_LIST &node);
  int AddToMirror(const RAID_INFO &raid, SPACE_PARTITION_LIST &node);
  int Take(int action, const RAID_INFO &raid, SPACE_PARTITION_LIST &node, int count);
  SPACE_RAID_ACTION *Make(int action, const char *mdPath, int level, const SPACE_PARTITION_LIST &node);

  const SPACE_INFO &space_;
};

int AppendPartition(const char *disk, int number, SPACE_RAID_ACTION &action) {
  char device[64];
  if (TEBODiskDevicePartitionPathGet(disk, number, device, sizeof device) < 0) return -1;
  return std::min(TLIBCSzListPush(&action.devices, device), 0);
}

SPACE_RAID_ACTION *Decision::Make(int action, const char *mdPath, int level, const SPACE_PARTITION_LIST &node) {
  SPACE_RAID_ACTION *made = TEBOSpaceRAIDActionAlloc();
  if (!made) return nullptr;
  CopyText(made->mdPath, sizeof made->mdPath, mdPath);
  made->action = action;
  made->level = level;
  made->size = node.size;
  TEBOSpaceRAIDActionPush(Out(actions), made);
  return made;
}

// The array gets so many of the node's disks.
int Decision::Take(int action, const RAID_INFO &raid, SPACE_PARTITION_LIST &node, int count) {
  if (count == kTakeAll) count = node.disks->count;
  SPACE_RAID_ACTION *made = Make(action, raid.path, raid.level, node);
  if (!made) return -1;
  // Item 0 is taken each time because the removal moves the others up: from sda, sdb and sdc with
  // a count of 2, the action gets sda and sdb, and the node keeps sdc. The count must not exceed
  // the disks in the node.
  for (; count > 0; count--) {
    if (AppendPartition(node.disks->items[0], node.number, *made) < 0) return -1;
    TLIBCSzListRemove(node.disks, 0);
  }
  return 0;
}

int Decision::AddNewArray(const SPACE_PARTITION_LIST &node) {
  const int protection = space_.protection, count = node.disks->count;
  if (protection != 1 && protection != 2) {
    LOG(LOG_ERR, "redundant disk count (%d) should be 1 or 2", protection);
    return FAIL(kErrBadParameter, "Failed to get minimal disk for VXR");
  }
  // Too few disks are no error: a single disk with protection 1, or up to three with protection 2,
  // stay unused and no action is made.
  if (count < (protection == 1 ? 2 : 4)) return 0;
  SPACE_RAID_ACTION *made = Make(SPACE_TASK_CREATE, "", FlexibleLevel(protection, count), node);
  if (!made) return -1;
  for (int i = 0; i < count; i++)
    if (AppendPartition(node.disks->items[i], node.number, *made) < 0) return -1;
  return 0;
}

// A mirror of two that gets a third disk becomes a RAID 5. Its second half is a member in sync, or a new disk for a lost one.
int Decision::AddToMirror(const RAID_INFO &raid, SPACE_PARTITION_LIST &node) {
  if (raid.level != RAID_1 || node.disks->count < 1) {
    return FAIL(kErrBadParameter, "Bad parameters: level:%d, number of disk: %d", raid.level, node.disks->count);
  }
  // Only one disk goes to the missing half. Of three disks, one turns the mirror into a RAID 5,
  // and Add hands the other two over as SPACE_TASK_ADD_DISK.
  if (raid.raidDisks == 1)
    return Take(node.disks->count == 1 ? SPACE_TASK_ADD_MIRROR : SPACE_TASK_RAID1_TO_RAID5, raid, node, 1);
  if (raid.raidDisks != 2) return FAIL(kErrNotSupported, "illegal designed disk count: %d ", raid.raidDisks);
  const RAID_DISK *second = nullptr;
  for (const RAID_DISK &member : Each(raid.disks))
    if (member.status == RAID_DISK_IN_SYNC && (!second || member.slot > second->slot)) second = &member;
  if (raid.status == RAID_DEGRADED) return Take(SPACE_TASK_RAID1_TO_RAID5, raid, node, 1);
  if (!second || RAIDDiskCount(raid.disks, RAID_DISK_IN_SYNC) != 2)
    return FAIL(kErrMalformed, "illegal designed disk count: %d , only 1 disk has been seen", raid.raidDisks);
  char disk[128];
  // The action names a partition on the disk of the mirror's own second half, and the node keeps
  // its disks. A healthy mirror with one new disk therefore yields two actions: the migration,
  // then SPACE_TASK_ADD_DISK from Add.
  SPACE_RAID_ACTION *made = Make(SPACE_TASK_RAID1_TO_RAID5, raid.path, raid.level, node);
  if (!made || DiskPartitionNumRemove(second->path, disk, sizeof disk) < 0) return -1;
  return AppendPartition(disk, node.number, *made);
}

int Decision::Add(SPACE_PARTITION_LIST &node) {
  const RAID_INFO *raid = RaidOn(space_, node.number);
  if (!raid) return AddNewArray(node);
  if (raid->status == RAID_CRASHED) return FAIL(kErrNotSupported, "RAID should not be crashed");
  // A degraded mirror that gets at least two disks isn't repaired first, as the migration puts a
  // new disk in place of the lost one.
  const bool becomesRaid5 = raid->level == RAID_1 && node.disks->count > 1;
  if (raid->status == RAID_DEGRADED && !becomesRaid5) {
    // Members being rebuilt count as present. A RAID 6 of five with three in sync and one
    // rebuilding lacks 1, so of two new disks one repairs it and the other widens it.
    const int missing = raid->raidDisks - RAIDDiskCount(raid->disks, RAID_DISK_IN_SYNC | RAID_DISK_REBUILDING);
    const int count = std::min(missing, node.disks->count);
    if (count > 0 && Take(SPACE_TASK_REPAIR, *raid, node, count) < 0) return -1;
  }
  if (node.disks->count == 0) return 0;
  if (!(raid->level & (RAID_1 | RAID_5 | RAID_6)))
    return FAIL(kErrNotSupported, "VXR RAID should not contains RAID other than RAID 1/5/6");
  if (raid->level == RAID_1 && AddToMirror(*raid, node) < 0) return -1;
  return node.disks->count > 0 ? Take(SPACE_TASK_ADD_DISK, *raid, node, kTakeAll) : 0;
}

int Decision::NameNewArrays() {
  int count = 0;
  for (const SPACE_RAID_ACTION &action : Each(actions)) count += action.action == SPACE_TASK_CREATE;
  if (count == 0) return 0;
  StringList paths;
  if (!paths || TEBOSpacePathUnusedGet(SPACE_UNUSED_RAID, count, &paths.get) < 0 || paths.size() < count)
    return FAILED("Failed to get unused RAID Path");
  // Paths are handed out from the back: with two new arrays, the first gets paths[1] and the
  // second paths[0].
  for (SPACE_RAID_ACTION &action : Each(actions))
    if (action.action == SPACE_TASK_CREATE) CopyText(action.mdPath, sizeof action.mdPath, paths[--count]);
  return 0;
}

int CheckSupport(int task, const SPACE_INFO &space) {
  switch (space.deviceType) {
    case SPACE_DEV_VXR:
      if (task == SPACE_TASK_REPAIR || task == SPACE_TASK_ADD_DISK) return 0;
      return FAIL(kErrNotSupported, "Not support task for sysdef RAID: %d", task);
    case SPACE_DEV_DISK:
      return FAIL(kErrNotSupported, "Single Disk Space can not decide RAID action");
    case SPACE_DEV_EUNIT_RAID:
    case SPACE_DEV_MIXED_RAID:
      return FAIL(kErrNotSupported, "Not support old EBox RAID yet");
    default:
      return FAIL(kErrNotSupported, "Not support customize and Multiple RAID yet");
  }
}

}  // namespace

int TEBOSpaceRAIDActionDecide(int task, const SPACE_INFO *space, SPACE_PARTITION_LIST *plan,
                              SPACE_RAID_ACTION **actions) {
  if (!space || !plan || !actions) return FAIL(kErrBadParameter, "Bad parameters");
  // For a type outside this range nothing is decided: 0 is returned and *actions stays as it was.
  if (space->deviceType < SPACE_DEV_VXR || space->deviceType > SPACE_DEV_RAID_GROUP) return 0;
  if (CheckSupport(task, *space) < 0) return -1;
  Decision decision(*space);
  for (SPACE_PARTITION_LIST &node : Each(plan))
    if (decision.Add(node) < 0) return -1;
  if (decision.NameNewArrays() < 0) return -1;
  *actions = decision.actions.release();
  return 0;
}
