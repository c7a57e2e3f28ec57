/*
 * Judges whether the disks of a request may go into a space, and answers 1 or 0. The request as a
 * whole is first checked for repeated disks, then either its single list or each of its groups
 * goes through the finer checks: disks in use elsewhere, count and size, sector size, and stripes
 * that a reshape could not carry over. The first refusal ends the check.
 */
#include "common/common.h"

#include "spacechange/spacechange_internal.h"

namespace {

bool IsOneListValid(int task, const SPACE_ADD_DISK_INPUT &request) {
  const SPACE_INFO &space = *request.space;
  // The comma drops what FAIL yields, so the function returns false whatever that converts to.
  if (!request.disks || request.disks->count == 0) return FAIL(kErrBadParameter, "bad parameters"), false;
  if (RefuseForeignDisks(space, request.disks) < 0)
    return FAILED("stop expanding space, because 1 of disk is in used."), false;
  if (TEBOSpaceDiskIsSizeEnoughForAction(task, &space, request.disks) != 0)
    return FAILED("disk size is not enough."), false;
  SPACE_DISK_LIMIT limit = {};
  if (TEBOSpaceCanDo(task, &space, &limit) != 1) return RECORD(kErrNotSupported), false;
  if (TEBOSpaceDiskLimitCheck(request.disks, &limit) < 0) return FAILED("disk count is not enough."), false;
  if (RefuseLargerSectors(space, request.disks) < 0) return false;
  // Only adding disks changes the width of an array, so other tasks skip the reshape check. One
  // array that refuses is enough to refuse the request.
  for (const RAID_LIST &node : Each(space.raids))
    if (task == SPACE_TASK_ADD_DISK && RefuseReshape(*node.info, request.disks->count) < 0) return false;
  return true;
}

// Checks one group against its own target: either an array yet to be made or an existing one that
// is found by its path.
bool IsGroupValid(int task, const SPACE_INFO &space, const SPACE_MULTI_DISKGROUP_IN &group) {
  const auto *target = static_cast<const SPACE_MULTI_RAID_ADDDISK_IN *>(group.target);
  if (!target) return FAIL(kErrBadParameter, "bad parameters"), false;
  if (RefuseForeignDisks(space, group.disks) < 0)
    return FAILED("stop repairing space, because 1 of disk is in used."), false;
  SPACE_DISK_LIMIT limit = {};
  if (target->isNew) {
    if (!space.raids) return FAIL(kErrBadParameter, "bad parameters"), false;
    // A new array gets the level of the space's first array, so that level sets the disk limits.
    // There is nothing to reshape, and the group is judged by its count, its sizes and its mix
    // alone.
    TEBOSpaceRAIDLimitCount(space.raids->info->level, &limit);
    if (TEBOSpaceDiskLimitCheck(group.disks, &limit) == 0) return RefuseMixedGroup(space, group.disks) == 0;
    return FAILED("disk count does not meet specification."), false;
  }
  for (const RAID_LIST &node : Each(space.raids)) {
    if (strcmp(node.info->path, target->mdPath) != 0) continue;
    if (TEBOSpaceIsRAIDCanDo(task, node.info, &limit) != 1)
      return FAIL(kErrNotSupported, "RAID [%s] can NOT be [%d]", target->mdPath, task), false;
    const SPACE_MIN_SIZE_INPUT need = {&space, target->mdPath, nullptr};  // with what the system has on each disk
    // This must come after TEBOSpaceIsRAIDCanDo, which fills the limit: it replaces the size in
    // it, and the next check uses the result.
    if (TEBOSpaceMinDiskSizeGet(&need, &limit.size) < 0) return false;
    if (TEBOSpaceDiskLimitCheck(group.disks, &limit) < 0) return FAILED("disk size or count is not enough."), false;
    if (RefuseLargerSectors(space, group.disks) < 0) return false;
    return task != SPACE_TASK_ADD_DISK || RefuseReshape(*node.info, group.disks->count) == 0;
  }
  return FAIL(kErrBadParameter, "RAID [%s] is not of space [%s]", target->mdPath, space.path), false;
}

}  // namespace

// 1 means valid and 0 means refused, unlike the helpers here that return a negative number on
// failure.
int IsAddDiskInputValid(int task, const SPACE_ADD_DISK_INPUT *request) {
  const AsRoot root;
  if (!request || !request->space) return FAIL(kErrBadParameter, "bad parameters"), 0;
  // The groups are checked one by one below, so a disk that stands in two of them would go
  // unnoticed there.
  if (RefuseDiskTwice(*request) < 0) return 0;
  const SPACE_INFO &space = *request->space;
  const bool isGrouped =
      space.deviceType == SPACE_DEV_RAID_GROUP || (space.deviceType == SPACE_DEV_RAID && request->groups);
  if (!isGrouped) return IsOneListValid(task, *request);
  for (const SPACE_MULTI_DISKGROUP_IN &group : Each(request->groups))
    if (!IsGroupValid(task, space, group)) return 0;
  return 1;
}
