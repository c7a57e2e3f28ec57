/*
 * Turns the record of a build task into the SPACE_INFO of a space that is still being built.
 * BuildingSpace copies the plain fields, then FillPaths and FillProgress add the paths and the
 * progress, and PlannedRaid describes the arrays of a creation before they can be queried. Null is
 * returned just when the space can't be allocated; a plan that fails is logged and leaves the
 * space without arrays.
 */
#include "common/common.h"

#include <tebosdk/disk.h>
#include <tebosdk/fs.h>

#include "space/space_internal.h"

namespace {

void FillPaths(const SPACE_BUILD_FILE_OBJ &task, SPACE_INFO &space) {
  const bool isNamedByReference = task.spaceType == SPACE_REF_VOLUME || task.spaceType == SPACE_REF_ISCSI;
  if (isNamedByReference) {
    // For these kinds the task's path holds the reference, and the place is known by the pool
    // path, which also serves as the path where RAID groups are supported.
    CopyText(space.reference, sizeof space.reference, task.path);
    CopyText(space.poolPath, sizeof space.poolPath, task.poolPath);
    if (TLIBCSupportRAIDGroup()) CopyText(space.path, sizeof space.path, task.poolPath);
    return;
  }
  CopyText(space.path, sizeof space.path, task.path);
  // Here a space is its own pool, so both paths are equal; for an SSD cache the pool path is left
  // unset.
  if (task.spaceType != SPACE_REF_SSD_CACHE) CopyText(space.poolPath, sizeof space.poolPath, task.path);
}

void FillProgress(const SPACE_BUILD_FILE_OBJ &task, SPACE_INFO &space) {
  enum {
    kCopies = 2,
    kFirstSync = 3,
    kLastSync = 5,
    kMakingFs = 6,
    kExpandingFs = 7,
    kFirstOther = 8,
    kLastOther = 13
  };
  // Steps 8 to 13 need no device for their mark, so this comes before the return for an empty
  // device list.
  if (task.step >= kFirstOther && task.step <= kLastOther) space.done = 1;
  if (!task.buildingDevices || task.buildingDevices->count == 0) return;
  const char *first = task.buildingDevices->items[0];
  if (task.step == kCopies) {
    // The first entry may name several devices at once. Their figures are added up: 10 of 100 and
    // 30 of 100 give 40 of 200.
    for (std::string_view device : Split(first)) {
      uint64_t done = 0, total = 0;
      DiskDDStatusGet(std::string(device).c_str(), &done, &total);
      space.done += done;
      space.total += total;
    }
  } else if (task.step >= kFirstSync && task.step <= kLastSync) {
    if (RAIDRebuildProgressCalculate(task.buildingDevices, &space.done, &space.total) < 0)
      LOG(LOG_ERR, "Failed to get RAID building status");
  } else if (task.step == kMakingFs) {
    FSMkfsStatusGet(first, &space.done, &space.total);
  } else if (task.step == kExpandingFs) {
    float percent = 0;
    FSExpandProgress(first, &percent);
    // The expansion is reported as a percentage and its fraction is cut off: 42.7 becomes 42 of
    // 100.
    space.done = static_cast<uint64_t>(percent);
    space.total = 100;
  }
}

// What the array will be.
RaidInfo PlannedRaid(const SPACE_BUILD_FILE_OBJ &task) {
  RaidInfo raid(RAIDInfoAlloc());
  if (!raid) return nullptr;
  raid->level = task.raidLevel;
  for (int i = task.disks->count - 1; i >= 0; i--) {  // each goes in front of the others
    RAID_DISK *disk = RAIDDiskListAlloc();
    if (!disk) return nullptr;
    // A requested spare is the last disk of the list. Four disks with addsSpare set give raidDisks
    // 3 and one spare.
    const bool isSpare = task.addsSpare && i == task.disks->count - 1;
    CopyText(disk->path, sizeof disk->path, task.disks->items[i]);
    disk->status = isSpare ? RAID_DISK_SPARE : RAID_DISK_IN_SYNC;
    raid->raidDisks += !isSpare;
    RAIDDiskListPush(&raid->disks, disk);
  }
  return raid;
}

// PlannedRaid reads task.disks without a check, so this test must come first.
bool HasPlan(const SPACE_BUILD_FILE_OBJ &task) {
  const int type = task.deviceType;
  return task.task == SPACE_TASK_CREATE && task.disks &&
         (type == SPACE_DEV_VXR || type == SPACE_DEV_RAID || type == SPACE_DEV_RAID_GROUP);
}

}  // namespace

SpaceInfo BuildingSpace(const SPACE_BUILD_FILE_OBJ &task) {
  SpaceInfo space(TEBOSpaceInfoAlloc());
  if (!space) {
    LOG(LOG_ERR, "Failed to alloc for space '%s'(type: '%d'). errno=%m", task.path, task.spaceType);
    return nullptr;
  }
  space->action = SPACE_ACTION_BUILDING;
  space->referenceType = task.spaceType;
  space->deviceType = task.deviceType;
  space->pid = task.pid;
  space->step = task.step;
  space->task = task.task;
  if (task.task == 3 || task.task == 15) space->status = SPACE_STATUS_TASK_LOCKED;  // tasks of other programs
  FillPaths(task, *space);
  FillProgress(task, *space);
  if (!HasPlan(task)) return space;
  RaidList raids;
  RaidInfo raid = PlannedRaid(task);
  if (raid && AppendRaid(raids, std::move(raid)))
    space->raids = raids.release();
  else
    LOG(LOG_ERR, "failed to alloc RAID info");
  return space;
}
