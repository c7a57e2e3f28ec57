/*
 * Adds disks to a flexible space in two stages: get a partition plan, then hand it to
 * TEBOSpaceVXRAddPartition. Disks left over from an interrupted change have their partitions
 * already, so the plan is collected from them; otherwise the disks are judged and then
 * partitioned.
 */
#include "common/common.h"

#include <tebosdk/steps/spacechange.h>

#include "spacechange/spacechange_internal.h"

namespace {

// The plan for disks that a change has partitioned before it was cut off.
int PlanLeftOver(const SPACE_ADD_DISK_INPUT &request, PartitionList &plan) {
  const int found = FindUnusedPartitions(*request.space, plan);
  return found > 0 ? 0 : FAIL(kErrStep, "space %s has no unused partitions", request.space->path);
}

// The group would refuse an array with other sectors once the disks are partitioned.
int JudgeNewArrays(SPACE_DISK_INPUT request) {
  // A rehearsal: it makes the same kind of plan without writing to the disks. The request is a
  // copy, so the layout filled in here doesn't reach the caller.
  const SPACE_INFO &space = *request.space;
  PartitionList plan;
  int type;
  if (TLIBSpaceDiskPartitionGet(&space, &request.layout) < 0 ||
      TEBOSpaceDiskDataPartitionPlan(&request, Out(plan), &type) < 0)
    return -1;
  // Partition numbers that have an array already are skipped, as only a new array has to join the
  // group.
  for (const SPACE_PARTITION_LIST &node : Each(plan))
    if (!RaidOn(space, node.number) && RefuseMixedGroup(space, node.disks) < 0) return -1;
  return 0;
}

int PlanNew(const SPACE_ADD_DISK_INPUT &request, PartitionList &plan) {
  SPACE_DISK_INPUT disks = {};
  disks.protection = request.space->protection;
  disks.deviceType = request.space->deviceType;
  disks.disks = request.disks;
  disks.space = request.space;
  return JudgeNewArrays(disks) < 0 ? -1 : TEBOSpaceDiskInit(&disks, nullptr, Out(plan));
}

}  // namespace

int TEBOSpaceVXRAddDisk(const SPACE_ADD_DISK_INPUT *request) {
  if (!request || !request->space || !request->disks) return FAIL(kErrBadParameter, "bad parameters");
  NotifyAddDiskProgressMultiDev(request, kStepStart, nullptr);
  const PTLIBSZLIST disks = request->disks;
  // A single new disk among them makes the whole request count as new.
  const bool isLeftOver = std::all_of(disks->items, disks->items + disks->count,
                                      [request](const char *disk) { return IsLeftOver(*request->space, disk); });
  PartitionList plan;
  if ((isLeftOver ? PlanLeftOver(*request, plan) : PlanNew(*request, plan)) < 0) return FAILED("failed to init disks");
  if (TEBOSpaceVXRAddPartition(request, plan.get()) == 0) return 0;
  return FAILED_BY("failed to add partition to space: %s", request->space->path);
}
