/*
 * Grows a space by new disks, or in a pool only by enlarging its volume. The entry point claims
 * the disks, waits for work on them, reads the space afresh and validates the request, then sends
 * it by device type to the code that widens arrays or creates new ones. Afterwards it dumps the
 * map, lets the space take up the room gained and compares the bad stripes with those known
 * before.
 */
#include "common/common.h"

#include <tebosdk/ha.h>
#include <tebosdk/steps/spacechange.h>
#include <tebosdk/vspace.h>

#include "spacechange/spacechange_internal.h"

namespace {

// In a pool nothing grows but the volume.
int ExpandVolume(const SPACE_ADD_DISK_INPUT &request) {
  SPACE_INFO &space = *request.space;
  if (TEBOSpacePoolLvExpand(space.poolPath, space.path, request.mebibytes) < 0) return -1;
  const VSPACE_RESIZE_REQ resize = {&space, request.progress};
  const int isResized = TEBOVSpaceResizeAll(&resize, nullptr, 0);
  if (isResized < 0) FAILED("failed to resize all virtual space");
  // The volume has already grown at this point, so the map is dumped even if the resize failed;
  // that failure is returned afterwards.
  return Dump(space) < 0 ? -1 : isResized;
}

int ExpandRaid(const SPACE_ADD_DISK_INPUT &request) {
  if (!request.disks || !request.raid) return FAIL(kErrBadParameter, "bad parameters");
  RAID_INFO &raid = *request.raid;
  // A linear array just gets the devices appended and is done. RAID_5 and RAID_6 have to spread
  // their stripes over more disks, so they are widened and waited for.
  const bool isLinear = raid.level == RAID_LINEAR;
  if (!isLinear && !(raid.level & (RAID_5 | RAID_6)))
    return FAIL(kErrNotSupported, "Bad parameters: raid type = %d", raid.level);
  NotifyAddDiskProgress(&request, kStepStart, nullptr);
  StringList devices;
  TLIBCSzListFree(std::exchange(devices.get, nullptr));
  if (InitDisks(request.space, request.disks, &raid, &devices.get) < 0 || !devices)
    return FAIL(kErrStep, "failed to init disks");
  if (!isLinear) NotifyAddDiskProgress(&request, kStepReshape, raid.path);
  const int isAdded =
      isLinear ? TEBOSpaceRAIDAddDisk(&request, raid.path, devices.get) : WidenRaid(request, raid.path, devices.get);
  if (isAdded < 0) return FAIL(kErrStep, "failed to add disk into RAID: %s", raid.path);
  return isLinear || WaitForRaid(raid.path) == 0 ? 0 : RECORD(kErrStep);
}

// Creates another array with the level of the space's first one and returns its path, or an empty
// string on failure. With an empty path the first unused one is taken.
std::string AddRaid(const SPACE_ADD_DISK_INPUT &request, PTLIBSZLIST disks, std::string path) {
  RAID_INFO &first = *request.space->raids->info;
  StringList devices, free;
  TLIBCSzListFree(std::exchange(devices.get, nullptr));
  if (InitDisks(request.space, disks, &first, &devices.get) < 0 || !devices) return FAILED("failed to init disk"), "";
  if (path.empty()) {
    if (TEBOSpacePathUnusedGet(SPACE_UNUSED_RAID, 1, &free.get) < 0 || free.size() == 0)
      return FAILED("Failed to get unused RAID path for creating RAID-0"), "";
    path = free[0];
  }
  if (TEBOSpaceExpandByCreateRAID(request.space, path.c_str(), first.level, devices.get) == 0) return path;
  return FAILED("Failed to create RAID to expand"), "";
}

int ExpandGroups(const SPACE_ADD_DISK_INPUT &request) {
  if (!request.groups || !request.space->raids) return FAIL(kErrBadParameter, "bad parameters");
  NotifyAddDiskProgress(&request, kStepStart, nullptr);
  StringList changed;
  // Yields the path of the array that was changed or created, and an empty string if the group
  // failed.
  const auto expand = [&request](const auto &group, const auto &target) -> std::string {
    if (target.isNew) return AddRaid(request, group.disks, target.mdPath);
    const RaidInfo raid = ReadRaidOf(target.mdPath);
    StringList devices;
    TLIBCSzListFree(std::exchange(devices.get, nullptr));
    if (!raid || InitDisks(request.space, group.disks, raid.get(), &devices.get) < 0 || !devices ||
        WidenRaid(request, raid->path, devices.get) < 0)
      return FAILED("failed to expand %s", target.mdPath), "";
    return raid->path;
  };
  const int result = ForEachGroup(request, changed, expand);
  if (result < 0) return FAIL(kErrStep, "No group of disks could be added");
  if (Dump(*request.space) < 0) return -1;
  NotifyAddDiskProgressMultiDev(&request, kStepReshape, changed.get);
  // Widening doesn't wait for the reshape, so the arrays of several groups can work at the same
  // time and are waited for together. The result may be kPartly, which is passed on.
  return RAIDRebuildingMultiWait(changed.get) == 0 ? result : FAILED("Multiple RAID rebuilding err. Stop waiting");
}

// 0, kPartly or -1.
int AddDisksTo(const SPACE_ADD_DISK_INPUT &request) {
  const SPACE_INFO &space = *request.space;
  switch (space.deviceType) {
    case SPACE_DEV_VXR:
      return TEBOSpaceVXRAddDisk(&request) == 0 ? 0 : FAIL(kErrStep, "failed to add disk into VXR.");
    case SPACE_DEV_RAID:
      // Without a volume group or without groups in the request, a RAID space grows in its first
      // array.
      return space.vg && request.groups ? ExpandGroups(request) : ExpandRaid(request);
    case SPACE_DEV_EUNIT_RAID:
    case SPACE_DEV_MIXED_RAID:
      return ExpandRaid(request);
    case SPACE_DEV_RAID_GROUP:
      return ExpandGroups(request);
    default:
      return FAIL(kErrNotSupported, "1 bay volume doesn't support expand.");
  }
}

}  // namespace

int TEBOSpaceExpand(const SPACE_ADD_DISK_INPUT *request) {
  if (!request || !request->space) return RECORD(kErrBadParameter);
  if (IsInPool(*request->space)) return ExpandVolume(*request);
  if (request->space->deviceType == SPACE_DEV_DISK)
    return FAIL(kErrNotSupported, "1 bay volume doesn't support expand.");
  SpaceInfo space = ReadSpace(*request->space);
  if (!space) return -1;
  // The request is const and points to the caller's record of the space, so a copy carries the
  // pointers to the records read here.
  SPACE_ADD_DISK_INPUT copy = *request;
  copy.space = space.get();
  DiskClaims claims;
  // The claims come before the wait and stay until the function returns. The wait may change the
  // arrays, hence the second read.
  if (ClaimDisks(copy, claims) < 0 || WaitForOwnDisks(copy) < 0 || !(space = ReadSpace(*space))) return -1;
  // The second read replaced the record that copy.space pointed to, so the pointer must be renewed
  // before the copy is used again.
  copy.space = space.get();
  copy.raid = space->raids ? space->raids->info : nullptr;
  if (!IsAddDiskInputValid(SPACE_TASK_ADD_DISK, &copy)) return RECORD(kErrBadParameter);
  // Must be taken before any disk is added, as it is what the check at the end compares with.
  const BadStripes known = KnownBadStripes(copy);
  const int added = AddDisksTo(copy);
  if (added < 0 || Dump(*space) < 0) return -1;
  TEBOHASpaceExpandAdddiskDL(request);
  // Runs after a partial success too, so the room that was gained is put to use before the error
  // for the missing disks is returned.
  if (TEBOSpaceExpandUnalloc(&copy) < 0) return FAIL(kErrStep, "Failed to check and expand '%s'", space->path);
  if (added == kPartly) return FAIL(kErrStep, "'%s' did not get all of its new disks", space->path);
  return CheckBadStripes(*space, known);
}
