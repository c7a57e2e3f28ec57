#include "common/common.h"

#include <tebosdk/ha.h>

#include "spacechange/spacechange_internal.h"

namespace {

RAID_INFO *FirstRepairable(const SPACE_INFO &space) {
  for (const RAID_LIST &node : Each(space.raids))
    if (TEBOSpaceIsRAIDCanDo(SPACE_TASK_REPAIR, node.info, nullptr) == 1) return node.info;
  return nullptr;
}

int RepairRaid(const SPACE_ADD_DISK_INPUT &request) {
  RAID_INFO *raid = FirstRepairable(*request.space);
  if (!raid || !request.disks) return FAIL(kErrBadParameter, "bad parameters");
  NotifyAddDiskProgress(&request, kStepStart, nullptr);
  NotifyAddDiskProgress(&request, raid->level == RAID_1 ? kStepMirror : kStepRebuild, nullptr);
  StringList devices;
  if (AddDisks(request, request.disks, *raid, &devices) < 0 || Dump(*request.space) < 0) return -1;
  NotifyAddDiskProgress(&request, kStepRebuild, raid->path);
  return WaitForRaid(raid->path, kWorking) < 0 ? -1 : CheckMembers(raid->path, devices.get);
}

int RepairGroups(const SPACE_ADD_DISK_INPUT &request) {
  if (!request.groups) return FAIL(kErrBadParameter, "bad parameters");
  StringList repaired;
  NotifyAddDiskProgress(&request, kStepStart, nullptr);
  const auto repair = [&request](const auto &group, const auto &target) -> std::string {
    const RaidInfo raid = ReadRaidOf(target.mdPath);
    return raid && AddDisks(request, group.disks, *raid) == 0 ? raid->path : "";
  };
  const int result = ForEachGroup(request, repaired, repair);
  if (result < 0) return FAILED("No array of %s could be repaired", request.space->path);
  if (Dump(*request.space) < 0) return -1;
  NotifyAddDiskProgressMultiDev(&request, kStepRebuild, repaired.get);
  return RAIDRebuildingMultiWait(repaired.get) == 0 ? result : FAILED("Multiple RAID rebuilding err. Stop waiting");
}

// 0, kPartly or -1.
int RepairByType(const SPACE_ADD_DISK_INPUT &request) {
  switch (request.space->deviceType) {
    case SPACE_DEV_VXR:
      return TEBOSpaceVXRAddDisk(&request) == 0 ? 0 : RECORD(kErrStep);
    case SPACE_DEV_RAID:
    case SPACE_DEV_EUNIT_RAID:
    case SPACE_DEV_MIXED_RAID:
      return RepairRaid(request);
    case SPACE_DEV_RAID_GROUP:
      return RepairGroups(request);
    default:
      return FAIL(kErrNotSupported, "You can not repair 1 bay space.");
  }
}

int Repair(const SPACE_ADD_DISK_INPUT &request) {
  // The record still has the members that were lost, and their disks can't be asked any more.
  if (RemoveFaultyMembers(*request.space) < 0) return -1;
  const SpaceInfo space = ReadSpace(*request.space);
  if (!space) return -1;
  SPACE_ADD_DISK_INPUT copy = request;
  copy.space = space.get();
  const int repaired = RepairByType(copy);
  if (repaired < 0) return -1;
  TEBOHASpaceRepairDL(space.get());
  if (TEBOSpaceExpandUnalloc(&copy) < 0) return FAIL(kErrStep, "Failed to check and expand '%s'", space->path);
  return repaired == kPartly ? FAIL(kErrStep, "Not all arrays of '%s' could be repaired", space->path) : 0;
}

}  // namespace

int TEBOSpaceRepair(const SPACE_ADD_DISK_INPUT *request) {
  if (!request || !request->space) return RECORD(kErrBadParameter);
  if (request->space->deviceType == SPACE_DEV_DISK) return FAIL(kErrNotSupported, "You can not repair 1 bay space.");
  const SpaceInfo space = ReadSpace(*request->space);
  if (!space) return -1;
  SPACE_ADD_DISK_INPUT copy = *request;
  copy.space = space.get();
  if (!IsAddDiskInputValid(SPACE_TASK_REPAIR, &copy)) return RECORD(kErrBadParameter);
  const bool isShared = TEBOHAIsRunning() == 1;
  if (isShared) TEBOHADumpDiskConfExDL(0, copy.disks);
  if (Repair(copy) == 0) return 0;
  const KeepRecord keep;
  if (isShared) {
    if (TEBOHASpaceRepairResDL(-1) < 0) LOG(LOG_ERR, "Failed to repair res '%s'", space->path);
    TEBOHADumpDiskConfDL(0);
  }
  return -1;
}
