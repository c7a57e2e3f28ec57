/*
 * Repairs a space whose arrays have lost members, and completes repairs that were cut off.
 * TEBOSpaceRepair first removes members on dead disks, then claims the given disks and either
 * finishes an almost completed repair or goes through Repair, which picks the method by device
 * type and afterwards expands the space into the remaining room. The space is read anew after
 * steps that change it, and the copy of the request has to point at the latest record.
 */
#include "common/common.h"

#include <tebosdk/ha.h>
#include <tebosdk/steps/spacechange.h>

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
  // The end of the rebuild alone doesn't prove success, so CheckMembers looks at the devices that
  // were added.
  return WaitForRaid(raid->path, kWorking) < 0 ? -1 : CheckMembers(raid->path, devices.get);
}

int RepairGroups(const SPACE_ADD_DISK_INPUT &request) {
  if (!request.groups) return FAIL(kErrBadParameter, "bad parameters");
  StringList repaired;
  NotifyAddDiskProgress(&request, kStepStart, nullptr);
  // Gives the path of the repaired array, or an empty string when this group failed.
  const auto repair = [&request](const auto &group, const auto &target) -> std::string {
    const RaidInfo raid = ReadRaidOf(target.mdPath);
    return raid && AddDisks(request, group.disks, *raid) == 0 ? raid->path : "";
  };
  const int result = ForEachGroup(request, repaired, repair);
  if (result < 0) return FAILED("No array of %s could be repaired", request.space->path);
  if (Dump(*request.space) < 0) return -1;
  NotifyAddDiskProgressMultiDev(&request, kStepRebuild, repaired.get);
  // The result may be kPartly, which is passed on so that Repair reports the failed groups after
  // the expansion.
  return RAIDRebuildingMultiWait(repaired.get) == 0 ? result : FAILED("Multiple RAID rebuilding err. Stop waiting");
}

// 0, kPartly or -1.
int RepairByType(const SPACE_ADD_DISK_INPUT &request) {
  switch (request.space->deviceType) {
    case SPACE_DEV_VXR:
      if (TEBOSpaceVXRAddDisk(&request) == 0) return 0;
      return TLIBCErrGet() == kErrLostBlocks ? -1 : RECORD(kErrStep);  // no other try would help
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

bool IsDead(const char *device) {
  // O_DIRECT makes the read go to the device instead of the page cache, and it needs an aligned
  // buffer.
  alignas(4096) char block[4096];
  const Fd open = Open(device, O_RDONLY | O_DIRECT);
  if (open && pread(open.Get(), block, sizeof block, 0) >= 0) return false;
  return errno == EIO || errno == ENXIO || errno == ENODEV || errno == ENOENT;  // else nobody knows
}

std::string DiskOf(const RAID_DISK &member) {
  char disk[128];
  return DiskPartitionNumRemove(member.path, disk, sizeof disk) == 0 ? disk : member.path;
}

// An array that was idle when a disk died doesn't know yet what another one on the same disk has found out.
int NoticeDeadDisks(const SPACE_INFO &space) {
  const AsRoot root;
  StringList lost;
  for (const RAID_LIST &node : Each(space.raids))
    for (const RAID_DISK &member : Each(node.info->disks))
      if (member.status & RAID_DISK_FAULTY) lost.Push(DiskOf(member));
  // For example, if sda5 is faulty in one array, sda6 in another is tested by a read and removed
  // if it is dead. A member that can still be read stays, though its disk is on the list.
  for (const RAID_LIST &node : Each(space.raids))
    for (const RAID_DISK &member : Each(node.info->disks))
      if (!(member.status & RAID_DISK_FAULTY) && lost.Has(DiskOf(member).c_str()) && IsDead(member.path) &&
          RAIDRemoveDisk(node.info->path, member.path, 1) < 0)
        return FAILED("Failed to remove '%s' from '%s'", member.path, node.info->path);
  return 0;
}

// Whether a repair was cut off when the lost members were there again, but not all room of their disks was in use.
bool IsAlmostDone(const SPACE_ADD_DISK_INPUT &request) {
  const SPACE_INFO &space = *request.space;
  // One in-sync member on the disk is enough here; the state of the space as a whole is left to
  // TEBOSpaceIsNormal.
  const auto isInSync = [&space](const char *disk) {
    for (const RAID_LIST &node : Each(space.raids)) {
      RAID_DISK *member;
      if (RAIDDiskListSearch(node.info->disks, disk, &member) == 1 && member->status == RAID_DISK_IN_SYNC) return true;
    }
    return false;
  };
  StringList disks;
  // std::all_of is true for an empty list, so without the size test a request without disks would
  // count as almost done.
  return TEBOSpaceIsNormal(&space) && AppendDisks(request, disks) == 0 && disks.size() > 0 &&
         std::all_of(disks.begin(), disks.end(), isInSync);
}

int Finish(const SPACE_ADD_DISK_INPUT &request) {
  const SPACE_INFO &space = *request.space;
  PartitionList unused;
  const int found = space.deviceType == SPACE_DEV_VXR ? FindUnusedPartitions(space, unused) : 0;
  if (found < 0) return -1;
  // Both ways lead to TEBOSpaceExpandUnalloc; the first one adds the unused partitions before.
  return found > 0 ? TEBOSpaceExpandUnfinishedVXR(&request, 0) : TEBOSpaceExpandUnalloc(&request);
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
  // The space is expanded even when some of its arrays couldn't be repaired; kPartly becomes an
  // error only afterwards.
  if (TEBOSpaceExpandUnalloc(&copy) < 0) return FAIL(kErrStep, "Failed to check and expand '%s'", space->path);
  return repaired == kPartly ? FAIL(kErrStep, "Not all arrays of '%s' could be repaired", space->path) : 0;
}

}  // namespace

int TEBOSpaceRepair(const SPACE_ADD_DISK_INPUT *request) {
  if (!request || !request->space) return RECORD(kErrBadParameter);
  if (request->space->deviceType == SPACE_DEV_DISK) return FAIL(kErrNotSupported, "You can not repair 1 bay space.");
  SpaceInfo space = ReadSpace(*request->space);
  if (!space || NoticeDeadDisks(*space) < 0 || !(space = ReadSpace(*space))) return -1;
  SPACE_ADD_DISK_INPUT copy = *request;
  copy.space = space.get();
  DiskClaims claims;
  if (ClaimDisks(copy, claims) < 0 || WaitForOwnDisks(copy) < 0 || !(space = ReadSpace(*space))) return -1;
  // The last read replaced the record that copy.space pointed to, so the pointer has to be set
  // again before copy is used.
  copy.space = space.get();
  const BadStripes known = KnownBadStripes(copy);
  // Tested before IsAddDiskInputValid, because the disks of such a repair are members of the space
  // already and no longer new ones.
  if (IsAlmostDone(copy)) return Finish(copy) == 0 ? CheckBadStripes(*space, known) : -1;
  if (!IsAddDiskInputValid(SPACE_TASK_REPAIR, &copy)) return RECORD(kErrBadParameter);
  const bool isShared = TEBOHAIsRunning() == 1;
  if (isShared) TEBOHADumpDiskConfExDL(0, copy.disks);
  if (Repair(copy) == 0) return CheckBadStripes(*space, known);
  const KeepRecord keep;
  CheckBadStripes(*space, known);  // the log tells it, too
  if (isShared) {
    if (TEBOHASpaceRepairResDL(-1) < 0) LOG(LOG_ERR, "Failed to repair res '%s'", space->path);
    TEBOHADumpDiskConfDL(0);
  }
  return -1;
}
