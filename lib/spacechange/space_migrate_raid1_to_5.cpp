/*
 * Turns a running RAID 1 into a RAID 5 of two devices by changing its level through the kernel's
 * md attributes. Convert first brings both requested devices in sync, then drops the other
 * members, and writes the new level last, so a failure before that leaves a RAID 1.
 * TEBOSpaceMigrateRAID1To5 wraps this in progress notifications; widening the result to more disks
 * is up to the caller.
 */
#include "common/common.h"

#include <tebosdk/steps/spacechange.h>

#include "common/kernel/raid_attribute.h"
#include "spacechange/spacechange_internal.h"

namespace {

// In a RAID 5 of two disks a stripe has one data chunk and one parity chunk, and the parity of a
// single chunk equals that chunk. Both disks of a mirror therefore hold what the new level
// expects.
constexpr int kHalves = 2;

bool IsInUse(const SPACE_INFO &space) {
  return space.referenceType == SPACE_REF_VOLUME ||
         (space.referenceType == SPACE_REF_POOL && space.vg && space.vg->lvs);
}

// Whatever the array has now, both devices hold the data before anything else happens.
int CompleteMirror(const SPACE_RAID5_MIGRATION &request, RaidInfo &raid) {
  const char *path = request.raid->path;
  const RAID_DISK *second = FindMember(*raid, request.second);
  if (!second || second->status == RAID_DISK_SPARE) {
    StringList devices;
    if (!devices.Push(request.second)) return -1;
    SPACE_ADD_DISK_INPUT addition = {};
    addition.space = request.space;
    // A mirror set up for one disk would keep the new device as a spare, so its count is raised by
    // 1, from 1 to 2.
    if (TEBOSpaceRAIDAddDisk(&addition, path, devices.get) < 0 ||
        (raid->raidDisks == 1 && RAIDDevCountChange(path, 1) < 0))
      return FAILED("failed to add disk into RAID: %s", path);
  }
  // This replaces the caller's raid, too, so DropOthers works with the members as they are after
  // the sync.
  if (WaitForRaid(path) < 0 || !(raid = ReadRaidOf(path))) return -1;
  for (const char *device : {request.first, request.second}) {
    const RAID_DISK *half = FindMember(*raid, device);
    if (!half || half->status != RAID_DISK_IN_SYNC) return FAIL(kErrStep, "%s is not in sync in %s", device, path);
  }
  return 0;
}

// Only a mirror of two is also a RAID 5 of two.
int DropOthers(const SPACE_RAID5_MIGRATION &request, const RAID_INFO &raid) {
  for (const RAID_DISK &member : Each(raid.disks)) {
    if (strcmp(member.path, request.first) == 0 || strcmp(member.path, request.second) == 0) continue;
    if (RAIDRemoveDisk(raid.path, member.path, member.status == RAID_DISK_IN_SYNC) < 0 || RAIDSBClean(member.path) < 0)
      return FAILED("Failed to remove '%s' from '%s'", member.path, raid.path);
  }
  // The count goes down after the members are gone, because md won't shrink a mirror below the
  // number of members still working.
  if (raid.raidDisks == kHalves || WriteInto(RaidAttribute(raid.number, "raid_disks"), std::to_string(kHalves)))
    return 0;
  return FAIL(kErrStep, "Failed to change disk count of RAID [%s], errno=%m", raid.path);
}

// The array goes on running, with the same content in the same place and the same UUID: there is no moment in which a
// power failure could find it half made.
int Convert(const SPACE_RAID5_MIGRATION &request) {
  RaidInfo raid = ReadRaidOf(request.raid->path);
  if (!raid) return -1;
  if (raid->level != RAID_1) return FAIL(kErrBadParameter, "unsupported RAID type: %d", raid->level);
  if (CompleteMirror(request, raid) < 0 || RAIDSBCleanFormer(raid->path) < 0 || DropOthers(request, *raid) < 0)
    return -1;
  if (WriteInto(RaidAttribute(raid->number, "level"), "raid5")) return 0;
  return FAIL(kErrStep, "Failed to change '%s' (RAID-1) to (RAID-5), errno=%d", raid->path, errno);
}

}  // namespace

int TEBOSpaceMigrateRAID1To5(const SPACE_RAID5_MIGRATION *request) {
  const AsRoot root;
  if (!request || !request->space || !request->raid || !request->first || !request->second)
    return FAIL(kErrBadParameter, "bad parameters");
  SPACE_ADD_DISK_INPUT listener = {};
  listener.space = request->space;
  listener.progress = request->progress;
  const bool isInUse = IsInUse(*request->space);
  if (isInUse) NotifyAddDiskProgress(&listener, kStepGoesOff, nullptr);
  NotifyAddDiskProgress(&listener, kStepConversion, nullptr);
  NotifyAddDiskProgress(&listener, kStepReshape, request->raid->path);
  const int result = Convert(*request);
  if (result < 0) LOG(LOG_ERR, "failed to migrate RAID %s", request->raid->path);
  // Sent after a failure as well, so a listener that got kStepGoesOff also gets kStepIsBack; the
  // outcome is in the result.
  NotifyAddDiskProgress(&listener, kStepConverted, nullptr);
  if (isInUse) NotifyAddDiskProgress(&listener, kStepIsBack, nullptr);
  return result;
}
