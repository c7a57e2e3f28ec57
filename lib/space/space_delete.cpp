#include "common/common.h"

#include <tebosdk/disk.h>
#include <tebosdk/ha.h>
#include <tebosdk/ssdcache.h>
#include <tebosdk/vspace.h>

#include "common/spaces/disk_users.h"
#include "common/spaces/foreign_groups.h"
#include "common/spaces/identity.h"
#include "space/space_internal.h"

namespace {

// Its own layers are no users.
int RefuseSpaceInUse(SPACE_INFO &space) {
  const char *device = *space.topPath ? space.topPath : space.path;
  if (space.referenceType == SPACE_REF_ISCSI) StopClientsOf(device);
  return RefuseInUse(device);
}

int RemoveLayers(SPACE_INFO &space) {
  if (RefuseSpaceInUse(space) < 0) return -1;
  return TEBOVSpaceDeleteAll(&space, nullptr, 0) == 0 ? 0
                                                      : FAILED_BY("failed to delete virtual space on %s.", space.path);
}

// With the layers, it was forgotten which caches their spaces wait for. What is still there may not be used without them.
int RememberCaches(const SPACE_INFO &space) {
  const KeepRecord keep;
  if (space.referenceType != SPACE_REF_SSD_CACHE && TLIBCSupportGet("support_ssd_cache")) TLIBSpaceSsdCacheConfCheck(0);
  return -1;
}

int RemoveAllLayers(SPACE_INFO &space) {
  switch (space.referenceType) {
    case SPACE_REF_SSD_CACHE:
      return RefuseInUse(space.path);
    case SPACE_REF_VOLUME:
    case SPACE_REF_ISCSI:
    case SPACE_REF_UNUSED:
      return RemoveLayers(space);
    case SPACE_REF_POOL:
      break;
    default:
      return FAIL(kErrBadParameter, "unknown space type : %d of space %s", space.referenceType, space.path);
  }
  if (!space.vg) return FAIL(kErrBadParameter, "space %s has no VG", space.path);
  for (const auto step : {RefuseSpaceInUse, RemoveLayers}) {  // judge all, then change
    for (const LVM_LV &lv : Each(space.vg->lvs)) {
      SpaceInfo volume;
      const int found = TEBOSpaceInfoGet(lv.path, Out(volume));
      if (found < 0 || (found ? step(*volume) : RefuseInUse(lv.path)) < 0)
        return step == RemoveLayers ? RememberCaches(space) : -1;
    }
  }
  return 0;
}

int RemoveRaid(const RAID_INFO &raid) {
  DiskDDKill(raid.path);
  if (RAIDRemove(&raid) < 0) return FAILED("failed to remove %s (0x%X)", raid.path, TLIBCErrGet());
  if (RAIDRemoveDataScrubbing(raid.path) != 0) LOG(LOG_ERR, "failed to remove data scrubbing tmp file %s", raid.path);
  if (RAIDAllowRMWRemove(raid.path) < 0) LOG(LOG_ERR, "failed to remove allow RMW of [%s]", raid.path);
  return 0;
}

// Nobody makes another space of the disks until all of this one is gone from them. Some may be in the hands of a process that
// repairs it, or has it grow: then it is false.
bool Claim(const SPACE_INFO &space, DiskClaims &claims) {
  const KeepRecord keep;
  StringList disks;
  bool areFree = TEBOSpaceDiskEnum(&space, &disks.get) >= 0;
  for (const char *disk : disks) {
    StringList one;
    areFree &= one.Push(disk) && claims.Add(one.get) == 0;
  }
  return areFree;
}

// Since the record was read, others may have deleted the space, and made another one of its disks or under its paths.
int RefuseOther(const SPACE_INFO &space, bool isClaimed) {
  if (RefuseOtherSpace(space) < 0) return -1;
  for (const RAID_LIST &node : Each(space.raids))
    if (!isClaimed && RAIDIsDetected(node.info->path) == 0)
      return FAIL(kErrDiskInSpace, "%s is gone, and its disks are in use", node.info->path);
  return 0;
}

// The disks name all arrays of their space. One that had stopped when the registry was written anew would come back with the
// next start.
int RemoveForgottenRaids(const SPACE_INFO &space) {
  const KeepRecord keep;
  StringList own;
  const Block block(TEBOSpaceBlockAlloc());
  for (const RAID_LIST &node : Each(space.raids)) own.Push(node.info->uuid);
  if (!block || TEBOSpaceBlockGet(&space, block.get()) != 1 || !TEBOSpaceBlockIsValid(block.get(), own.get)) return 0;
  for (int i = 0; i < block->raidUuids->count; i++) {
    const char *uuid = block->raidUuids->items[i];
    if (!own.Has(uuid) && RAIDSBCleanByUUID(nullptr, uuid) < 0) return -1;
  }
  return 0;
}

int RemoveFromDisks(const SPACE_INFO &space) {
  if (space.vg) {
    StringList raids;
    TEBOSpaceRAIDPathEnum(&space, &raids.get);
    if (LVMRemove(space.vg->path, raids.get) < 0)
      return FAILED("failed to remove lvm on %s (0x%X)", space.path, TLIBCErrGet());
  }
  for (const RAID_LIST &node : Each(space.raids))
    if (RemoveRaid(*node.info) < 0) return -1;
  if (RemoveForgottenRaids(space) < 0) return FAIL(kErrStep, "an array of %s is still there", space.path);
  if (TEBOSpaceBlockRemove(&space) < 0) LOG(LOG_ERR, "failed to remove tebo block on space '%s'", space.path);
  return 0;
}

int RemoveFromPool(const SPACE_INFO &space) {
  if (RefuseOtherSpace(space) < 0) return -1;  // the layers have taken their time
  return TEBOSpacePoolLvDelete(space.poolPath, space.path);
}

// Of a pool that no array of runs nothing is listed.
bool IsStopped(const SPACE_INFO &pool) {
  const KeepRecord keep;
  for (const RAID_LIST &node : Each(pool.raids))
    if (RAIDIsDetected(node.info->path) != 0) return false;
  return pool.raids;
}

// What is listed lacks arrays that don't run. Left on their disks, they would come back with the next start.
bool AddStoppedRaids(const SPACE_INFO &known, SPACE_INFO &space) {
  const KeepRecord keep;
  StringList listed;
  TEBOSpaceRAIDPathEnum(&space, &listed.get);
  RaidList raids(std::exchange(space.raids, nullptr));
  bool areAdded = true;
  for (const RAID_LIST &node : Each(known.raids)) {
    if (listed.Has(node.info->path) || RefuseOtherRaid(*node.info) < 0) continue;
    RaidInfo raid(RAIDInfoDup(node.info));
    areAdded &= raid && AppendRaid(raids, std::move(raid));
  }
  space.raids = raids.release();
  return areAdded;
}

}  // namespace

int TEBOSpaceDeleteByInfo(SPACE_INFO *space) {
  const AsRoot root;
  if (!space) return FAIL(kErrBadParameter, "Bad parameters");
  DiskClaims claims;
  const bool isClaimed = IsInPool(*space) || Claim(*space, claims);
  if (RefuseOther(*space, isClaimed) < 0 || RemoveAllLayers(*space) < 0) return -1;
  const bool isPaired = TEBOHAIsRunning();
  if (isPaired && space->referenceType & (SPACE_REF_POOL | SPACE_REF_UNUSED) && TEBOHASpaceDeleteDL(space) < 0)
    LOG(LOG_ERR, "failed to delete drbd %s", space->path);
  const int result = IsInPool(*space) ? RemoveFromPool(*space) : RemoveFromDisks(*space);
  // Also when something is left: what is gone must not stay listed.
  if (TEBOSpaceMapFileDump() < 0) LOG(LOG_ERR, "failed to re-dump files of space");
  if (result < 0) return RememberCaches(*space);
  if (isPaired) {
    TEBOHADumpDiskConfDL(nullptr);
    TEBOHACheckRemoteMemorySizeDL(0);
  }
  return result;
}

int TEBOSpaceDelete(const char *path) {
  SpaceInfo space, registered;
  const int found = TEBOSpaceInfoGet(path, Out(space));
  if (found < 0) return FAILED("Failed to get space info: space path='%s'", path ? path : "NULL");
  if (found && space->referenceType == SPACE_REF_SSD_CACHE) return TEBOSpaceSSDCacheDelete(space->path);
  if (TEBOSpaceMapFileParse(kMappingFile, Out(registered)) < 0) return -1;
  for (SPACE_INFO &known : Each(registered)) {
    if (strcmp(known.path, found ? space->path : path) != 0) continue;
    if (!found) return IsStopped(known) ? TEBOSpaceDeleteByInfo(&known) : 0;
    if (!AddStoppedRaids(known, *space)) return RECORD(kErrNoMemory);
  }
  return found ? TEBOSpaceDeleteByInfo(space.get()) : 0;
}
