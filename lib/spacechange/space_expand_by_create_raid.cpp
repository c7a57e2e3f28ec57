/*
 * Adds a new RAID array to an existing space and puts its room into the space's volume group.
 * Under the group lock, TEBOSpaceExpandByCreateRAID removes what an interrupted attempt left on
 * the devices, creates and clears the array, records it in the space blocks on the disks, and only
 * then lets JoinGroup make it a physical volume. A failure before JoinGroup takes the array down
 * again; a later one leaves it in place. GrowGroup calls JoinGroup, too, for arrays that didn't
 * reach the group.
 */
#include "common/common.h"

#include <tebosdk/disk.h>
#include <tebosdk/steps/spacechange.h>

#include "common/spaces/clear_array.h"
#include "common/spaces/space_block_lock.h"
#include "common/spaces/vg_lock.h"
#include "spacechange/spacechange_internal.h"

namespace {

// The array that a device is a member of, such as "/dev/md3"; empty when there is none.
std::string RaidOf(const char *device) {
  const auto holders = Glob(Format("/sys/class/block/%s/holders/md*", BaseName(device)));
  return holders && !holders->empty() ? Format("/dev/%s", BaseName(holders->front())) : "";
}

// An expansion that was cut off may have left an array on these devices that is part of nothing yet.
int RemoveLeftRaids(const SPACE_INFO &space, PTLIBSZLIST devices) {
  // Returns 0 when nothing is left over or the leftovers are gone; an array that fails one of the
  // checks below stops the expansion and isn't removed.
  for (int i = 0; i < devices->count; i++) {
    const std::string path = RaidOf(devices->items[i]);
    if (path.empty()) continue;
    const RaidInfo raid = ReadRaidOf(path.c_str());
    if (!raid) return -1;
    for (const RAID_LIST &node : Each(space.raids))
      if (path == node.info->path) return FAIL(kErrDiskInSpace, "%s is in use", devices->items[i]);
    // An array with even one member outside the given devices is no leftover of this expansion:
    // with sda5 and sdb5 given, an array of sda5 and sdc5 is refused.
    for (const RAID_DISK &member : Each(raid->disks))
      if (TLIBCSzListFind(devices, member.path) < 0) return FAIL(kErrDiskInSpace, "%s is in use", devices->items[i]);
    // A leftover may have become a physical volume already, which is fine as long as it names no
    // group; one whose label can't be read counts as in use.
    if (LVMIsDevPV(path.c_str()) == 1) {
      Owned<LVM_PV_SB, [](LVM_PV_SB *pv) { free(pv); }> pv;
      if (LVMPvSBGet(path.c_str(), Out(pv)) != 1 || *pv->vgPath)
        return FAIL(kErrDiskInSpace, "%s is in use", path.c_str());
    }
    LOG(LOG_ERR, "[Info] Remove what an expansion left: %s", path.c_str());
    if (RAIDRemove(raid.get()) < 0) return -1;
  }
  return 0;
}

int MakeRaid(const SPACE_INFO &space, const char *mdPath, int level, PTLIBSZLIST devices) {
  const RAID_INFO &first = *space.raids->info;
  const RAID_SB_VERSION version = {first.majorVersion, first.minorVersion};
  const RAID_CREATE_INFO request = {mdPath, &version, level, 0, devices->count, 0, devices, 1};
  if (RAIDCreate(&request) < 0) return FAILED("Failed to create RAID on '%s'. Device count=%d", mdPath, devices->count);
  const int isActive = TLIBRaidCheckActive(mdPath);
  if (isActive >= 1) return ClearArray(mdPath);
  return FAIL(kErrStep, "Chech RAID [%s] state result is [%d], not active right after creation, stop it.", mdPath,
              isActive);
}

// The disks say that the array belongs to the space before anything of the space lies on it.
int WriteBlocks(const SPACE_INFO &space, const char *mdPath, int pvCount) {
  StringList disks;
  const Block block(TEBOSpaceBlockAlloc());
  const RaidInfo raid = ReadRaidOf(mdPath);
  if (!block || !raid || !disks || TEBOSpaceDiskEnum(&space, &disks.get) < 0) return -1;
  for (const RAID_DISK &member : Each(raid->disks)) {
    char disk[128];
    if (DiskPartitionNumRemove(member.path, disk, sizeof disk) < 0) return -1;
    if (!disks.Has(disk) && !disks.Push(disk)) return RECORD(kErrNoMemory);
  }
  const SpaceBlockLock lock(space);
  if (!lock) return -1;
  SPACE_BLOCK_INIT_IN source = {};
  source.kind = SPACE_BLOCK_FROM_SPACE;
  source.space = &space;
  source.device = mdPath;
  if (TEBOSpaceBlockInit(&source, block.get()) < 0) return FAILED("Failed to init tebo block");
  // The caller passes the count: for a group of two physical volumes the first write says 2, since
  // the array hasn't joined yet, and the write from JoinGroup says 3.
  block->pvCount = pvCount;
  if (TEBOSpaceDiskBlockSet(disks.get, block.get()) == 0) return 0;
  return FAILED("Failed to set tebo block on space [%s]", space.path);
}

int PvCount(const SPACE_INFO &space) {
  Owned<LVM_VG_SB, LVMVgSBFree> vg;
  return LVMVgSBGet(space.vg->path, Out(vg)) == 1 ? vg->pvs->count : FAIL(kErrQuery, "No group %s", space.vg->path);
}

}  // namespace

// The caller holds the VgLock. Once LVMVgExpand has succeeded, the array is part of the group, so
// a failed count or block write is only logged and 0 is returned.
int JoinGroup(const SPACE_INFO &space, const char *mdPath) {
  if (LVMPvCreate(mdPath) < 0) return FAILED("Failed to create pv on %s ", mdPath);
  if (LVMVgExpand(space.vg->path, mdPath) < 0) return FAILED("Failed to add %s into %s ", mdPath, space.vg->path);
  const int pvCount = PvCount(space);
  if (pvCount < 0 || WriteBlocks(space, mdPath, pvCount) < 0)
    LOG(LOG_ERR, "The disks of %s don't say that its group needs %s", space.path, mdPath);
  return 0;
}

int TEBOSpaceExpandByCreateRAID(SPACE_INFO *space, const char *mdPath, int level, PTLIBSZLIST devices) {
  if (!space || !space->raids || !space->vg || !mdPath || !devices)
    return FAIL(kErrBadParameter, "bad parameters type");
  const VgLock lock;
  if (!lock) return -1;
  const int pvCount = RefuseMixedGroup(*space, devices) < 0 ? -1 : PvCount(*space);
  if (pvCount < 0 || RemoveLeftRaids(*space, devices) < 0) return -1;
  // This has to come before MakeRaid, because the cleanup below removes whatever array runs at
  // mdPath.
  if (RAIDIsDetected(mdPath) != 0) return FAIL(kErrExists, "%s runs already", mdPath);
  if (MakeRaid(*space, mdPath, level, devices) < 0 || WriteBlocks(*space, mdPath, pvCount) < 0) {
    const KeepRecord keep;
    RaidInfo raid;
    if (RAIDInfoGet(mdPath, Out(raid)) == 1 && RAIDRemove(raid.get()) < 0)
      LOG(LOG_ERR, "Fail to remove RAID [%s]. (0x%X)", mdPath, TLIBCErrGet());
    return -1;
  }
  if (JoinGroup(*space, mdPath) < 0) return -1;
  if (space->referenceType == SPACE_REF_POOL || LVMLvExpand(space->vg->path, "lv", 0) == 0) return 0;
  return FAILED("Failed to expand %s", space->vg->path);
}
