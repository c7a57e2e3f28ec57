/*
 * Changes the RAID level or the number of mirrors of a space's array. TEBOSpaceMigrate reads the
 * space anew, claims the disks, checks the request against the task, gets the devices from
 * InitDisks and lets MigrateBy pick the conversion; TEBOSpaceExpandUnalloc then uses the room
 * gained. An interrupted migration is recognised by the state of the array and continued from
 * there. Bad stripes known beforehand are handed to the check at the end.
 */
#include "common/common.h"

#include <tebosdk/ha.h>
#include <tebosdk/steps/spacechange.h>

#include "spacechange/spacechange_internal.h"

namespace {

// Whether an array gets disks that its stripes are spread over anew.
bool IsReshaped(const SPACE_ADD_DISK_INPUT &request, int task) {
  const RAID_INFO &raid = *request.raid;
  if (task == SPACE_TASK_ADD_MIRROR || task == SPACE_TASK_MORE_MIRRORS) return false;
  if (task == SPACE_TASK_RAID5_WITH_SPARE) return raid.level == RAID_1;
  // Spares count as new disks, because Raid5ToRaid6 takes them in, too. One new disk without a
  // spare makes 1, which isn't treated as a reshape; one new disk and one spare make 2, which is.
  const int added = (request.disks ? request.disks->count : 0) + RAIDDiskCount(raid.disks, RAID_DISK_SPARE);
  return task != SPACE_TASK_RAID5_TO_RAID6 || added > 1;
}

int Check(const SPACE_ADD_DISK_INPUT &request, int task) {
  const SPACE_INFO &space = *request.space;
  SPACE_DISK_LIMIT limit = {};
  if (RefuseDiskTwice(request) < 0) return -1;
  if (RefuseForeignDisks(space, request.disks) < 0)
    return FAILED("stop migrating space, because 1 of disk is in used.");
  if (request.disks && request.disks->count > 0 && TEBOSpaceDiskIsSizeEnoughForAction(task, &space, request.disks) != 0)
    return FAILED("disk size is not enough.");
  if (TEBOSpaceCanDo(task, &space, &limit) != 1) return RECORD(kErrNotSupported);
  if (TEBOSpaceDiskLimitCheck(request.disks, &limit) < 0) return FAILED("disk count is not enough.");
  if (RefuseLargerSectors(space, request.disks) < 0) return -1;
  return request.raid && IsReshaped(request, task) ? RefuseLostStripes(*request.raid) : 0;
}

// Disks that are only added stay spares: the array is told to use them, too.
int AddMirrors(const SPACE_ADD_DISK_INPUT &request, PTLIBSZLIST devices) {
  const char *path = request.raid->path;
  if (devices->count == 0) return FAIL(kErrBadParameter, "bad parameters");
  NotifyAddDiskProgress(&request, kStepMirror, path);
  return WidenRaid(request, path, devices) == 0 ? WaitForRaid(path) : -1;
}

const RAID_DISK *MemberInSlot(const RAID_INFO &raid, int slot) {
  for (const RAID_DISK &member : Each(raid.disks))
    if (member.slot == slot && member.status == RAID_DISK_IN_SYNC) return &member;
  return nullptr;
}

// No other array is a RAID 5 of two disks.
bool IsHalfRaid5(const RAID_INFO &raid) { return raid.level == RAID_5 && raid.raidDisks == 2; }

int WidenRaid5(const SPACE_ADD_DISK_INPUT &request, PTLIBSZLIST devices) {
  const char *path = request.raid->path;
  // With three devices and one spare wanted, count is 2: all three are added, but the array is
  // widened by two, so one stays a spare.
  const int count = devices->count - request.spares;
  if (count < 1) return FAIL(kErrBadParameter, "bad parameters");
  if (TEBOSpaceRAIDAddDisk(&request, path, devices) < 0) return FAILED("failed to add disk into RAID: %s", path);
  if (RAIDDevCountChange(path, count) < 0)
    return FAILED("Failed to add disk count: %d (spare: %d) of RAID [%s]", count, request.spares, path);
  NotifyAddDiskProgress(&request, kStepReshape, path);
  return WaitForRaid(path);
}

int MirrorToRaid5(const SPACE_ADD_DISK_INPUT &request, PTLIBSZLIST devices) {
  const RAID_INFO &raid = *request.raid;
  if (IsHalfRaid5(raid)) return WidenRaid5(request, devices);  // the rest was cut off
  StringList added;
  // The conversion removes members beyond the two halves, so those in sync are noted here and come
  // back through WidenRaid5. A mirror of three with one new disk and no spare wanted thus ends as
  // a RAID 5 of four.
  for (int slot = 2; slot < raid.raidDisks; slot++)
    if (const RAID_DISK *member = MemberInSlot(raid, slot)) added.Push(member->path);
  // A mirror of one disk has no second half yet: the first new device becomes it, and only the
  // rest is left to add.
  const int taken = raid.raidDisks == 1;
  for (int i = taken; i < devices->count; i++) added.Push(devices->items[i]);
  const RAID_DISK *first = MemberInSlot(raid, 0), *second = MemberInSlot(raid, 1);
  // Too few devices would also stop WidenRaid5, but only after the level had changed, so they are
  // refused before the conversion starts.
  if (!first || (taken ? devices->count == 0 : !second) || added.size() <= request.spares)
    return FAIL(kErrBadParameter, "bad parameters");
  const SPACE_RAID5_MIGRATION migration = {request.space, request.raid, first->path,
                                           taken ? devices->items[0] : second->path, request.progress};
  if (TEBOSpaceMigrateRAID1To5(&migration) < 0)
    return FAILED("Failed to migrate '%s' from RAID 1 to RAID 5", raid.path);
  NotifyAddDiskProgress(&request, kStepReshape, raid.path);
  if (WaitForRaid(raid.path) < 0) return -1;
  return WidenRaid5(request, added.get);
}

int Raid5ToRaid6(const SPACE_ADD_DISK_INPUT &request, PTLIBSZLIST devices) {
  const RAID_INFO &raid = *request.raid;
  NotifyAddDiskProgress(&request, kStepReshape, raid.path);
  StringList added;
  if (!TLIBCSzListOr(&added.get, devices)) return RECORD(kErrNoMemory);
  // Spares are taken out and offered together with the given devices, so that RAIDMigrate2RAID6
  // gets them in one list; Has keeps a device from being listed twice.
  for (const RAID_DISK &member : Each(raid.disks)) {
    if (member.status != RAID_DISK_SPARE) continue;
    if (RAIDRemoveDisk(raid.path, member.path, 0) < 0)
      return FAILED("Failed to remove '%s' from '%s'", member.path, raid.path);
    if (!added.Has(member.path)) added.Push(member.path);
  }
  if (WriteBlockTo(request, added.get) < 0) return -1;
  if (RAIDMigrate2RAID6(&raid, added.get) < 0) return FAILED("Failed to migrate '%s' to RAID 6", raid.path);
  return WaitForRaid(raid.path);
}

int AddSpares(const SPACE_ADD_DISK_INPUT &request, PTLIBSZLIST devices) {
  const RAID_INFO &raid = *request.raid;
  if (raid.level == RAID_1 || IsHalfRaid5(raid)) return MirrorToRaid5(request, devices);
  if (raid.level != RAID_5) return FAIL(kErrNotSupported, "unsupported RAID type: %d", raid.level);
  // On a RAID 5 the given devices must all be meant as spares, because RAIDDevCountChange isn't
  // called here and the array isn't widened.
  if (devices->count != request.spares || request.spares == 0) {
    return FAIL(kErrBadParameter, "specified disk count (%d) doesn't match actually disk count (%d)", request.spares,
                devices->count);
  }
  if (TEBOSpaceRAIDAddDisk(&request, raid.path, devices) == 0) return 0;
  return FAILED("failed to add disk into RAID: %s", raid.path);
}

int MigrateBy(int task, const SPACE_ADD_DISK_INPUT &request, PTLIBSZLIST devices) {
  switch (task) {
    case SPACE_TASK_ADD_MIRROR:
    case SPACE_TASK_MORE_MIRRORS:
      return AddMirrors(request, devices);
    case SPACE_TASK_RAID1_TO_RAID5:
      return MirrorToRaid5(request, devices);
    case SPACE_TASK_RAID5_TO_RAID6:
      return Raid5ToRaid6(request, devices);
    case SPACE_TASK_RAID5_WITH_SPARE:
      return AddSpares(request, devices);
    default:
      return FAIL(kErrStep, "bad migrate type: %d", task);
  }
}

}  // namespace

int TEBOSpaceMigrate(const SPACE_ADD_DISK_INPUT *request, int task) {
  const AsRoot root;
  if (!request || !request->space) return FAIL(kErrBadParameter, "bad parameters");
  const SpaceInfo space = ReadSpace(*request->space);
  if (!space) return -1;
  SPACE_ADD_DISK_INPUT copy = *request;
  copy.space = space.get();
  DiskClaims claims;
  if (ClaimDisks(copy, claims) < 0) return -1;
  // For this type the array comes from the fresh record. For others the caller's pointer stays; if
  // it is null, the request is refused further down.
  if (space->deviceType == SPACE_DEV_RAID) copy.raid = space->raids ? space->raids->info : nullptr;
  // What was cut off goes on: the array has its new level already, and lacks the disk.
  const bool isRaid6 = copy.raid && copy.raid->level == RAID_6 && copy.raid->status == RAID_DEGRADED;
  if (task == SPACE_TASK_RAID5_TO_RAID6 && isRaid6) return TEBOSpaceRepair(&copy);
  const bool isHalfRaid5 = copy.raid && IsHalfRaid5(*copy.raid) && task != SPACE_TASK_RAID5_TO_RAID6;
  // A RAID 5 of two is what a migration from RAID 1 leaves when it stops halfway, so it is checked
  // as an array that gets disks. MigrateBy still receives the original task, and for the two tasks
  // that lead to RAID 5 it ends up in WidenRaid5.
  if (Check(copy, isHalfRaid5 ? SPACE_TASK_ADD_DISK : task) < 0) return FAIL(kErrBadParameter, "bad parameters");
  const BadStripes known = KnownBadStripes(copy);
  NotifyAddDiskProgress(&copy, kStepStart, nullptr);
  if (!copy.raid) return FAIL(kErrNoMigration, "bad parameters");
  StringList devices;
  if (copy.disks && copy.disks->count > 0) {
    NotifyAddDiskProgress(&copy, kStepStart, nullptr);
    // InitDisks hands back a list of its own, so the one held so far is freed first. Without new
    // disks that empty list stays, and Raid5ToRaid6 can still work with spares alone.
    TLIBCSzListFree(std::exchange(devices.get, nullptr));
    if (InitDisks(space.get(), copy.disks, copy.raid, &devices.get) < 0 || !devices)
      return FAIL(kErrNoMigration, "failed to init disks");
  }
  if (MigrateBy(task, copy, devices.get) < 0) return RECORD(kErrStep);
  if (Dump(*space) < 0) return -1;
  if (task == SPACE_TASK_MORE_MIRRORS) TEBOHASpaceExpandAdddiskDL(request);
  if (TEBOSpaceExpandUnalloc(&copy) == 0) return CheckBadStripes(*space, known);
  return FAIL(kErrStep, "Failed to check and expand '%s'", space->path);
}
