/*
 * Builds an array of SSDs that is to serve as the cache of a space, and writes a block onto the
 * disks that says so. TEBOSpaceSSDCacheCreate does what can be refused first: it checks the
 * request, takes the creation lock, claims the disks and settles the path. Only then does
 * MakeCache change the disks, with partitions, array and block in this order. An announcement
 * surrounds that work and is failed or completed according to its result. The space itself isn't
 * changed here; the block just carries its UUID as reference.
 */
#include "common/common.h"

#include <tebosdk/ha.h>

#include "common/spaces/clear_array.h"
#include "common/spaces/disk_users.h"
#include "common/spaces/unfinished_spaces.h"
#include "ssdcache/ssdcache_internal.h"

namespace {

// One disk is enough for RAID 0, RAID 1 and linear, whatever least says. If least is 3 for another
// level, 2 disks are refused. The result of the query isn't looked at, since a limit that stays
// zero refuses the level.
bool HasEnoughDisks(int level, int count) {
  constexpr int kForOneDisk = RAID_0 | RAID_1 | RAID_LINEAR;
  SPACE_DISK_LIMIT limit = {};
  TEBOSpaceRAIDLimitCount(level, &limit);
  return limit.least > 0 && count >= (level & kForOneDisk ? 1 : limit.least);  // else there is no such level
}

// Without a wanted path, exactly one unused path must come back. The array must be known not to
// run: a failed detection refuses the path just as a running array does.
int ChoosePath(const char *wanted, char *mdPath, int size) {
  StringList free;
  if (!wanted) TEBOSpacePathUnusedGet(SPACE_UNUSED_RAID, 1, &free.get);
  if (!wanted && free.size() != 1) return FAIL(kErrStep, "failed to find unused RAID path");
  if (!CopyText(mdPath, static_cast<size_t>(size), wanted ? wanted : free[0])) return RECORD(kErrBufferTooSmall);
  return RAIDIsDetected(mdPath) == 0 ? 0 : FAIL(kErrExists, "%s runs already", mdPath);
}

int MakeArray(const SSD_CACHE_CREATE_REQ &request, const char *mdPath, PTLIBSZLIST partitions) {
  RAID_CREATE_INFO array = {};
  array.path = mdPath;
  array.level = request.level;
  array.raidDevices = request.disks->count;
  array.devices = partitions;
  if (RAIDCreate(&array) < 0) return FAILED_BY("failed to create RAID.");
  const int isActive = TLIBRaidCheckActive(mdPath);
  if (isActive > 0) return 0;
  return FAIL(kErrStep, "Chech RAID [%s] state result is [%d], not active right after creation, stop it.", mdPath,
              isActive);
}

int WriteBlock(const SSD_CACHE_CREATE_REQ &request, const char *mdPath) {
  StringList paths;
  SPACE_BLOCK_INIT_IN source = {};
  source.kind = SPACE_BLOCK_FROM_REQUEST;
  source.referenceType = SPACE_REF_SSD_CACHE;
  source.cacheMode = request.mode;
  source.disks = request.disks;
  source.mdPaths = paths.get;
  CopyText(source.reference, sizeof source.reference, request.spaceUuid);
  // Read from the running array, so this works only after MakeArray.
  if (RAIDUUIDGet(mdPath, source.cache, sizeof source.cache) != 1) return FAILED("Fail to get SSD UUID");
  const Block block(TEBOSpaceBlockAlloc());
  if (!block || !paths.Push(mdPath)) return FAIL(kErrNoMemory, "Failed to alloc space block");
  if (TEBOSpaceBlockInit(&source, block.get()) < 0) return FAILED("failed to init teboblock");
  return TEBOSpaceDiskBlockSet(request.disks, block.get()) == 0 ? 0 : FAILED("failed to set teboblock into disk");
}

int MakeCache(const SSD_CACHE_CREATE_REQ &request, const char *mdPath) {
  PTLIBSZLIST made = nullptr;
  if (TEBOSpaceSSDCacheDiskInit(request.disks, &made) < 0) return FAILED_BY("failed to init disk.");
  // Takes over the list that TEBOSpaceSSDCacheDiskInit handed out, so that it is freed on each way
  // out.
  const Owned<TLIBSZLIST, TLIBCSzListFree> partitions(made);
  if (MakeArray(request, mdPath, partitions.get()) < 0 || ClearArray(mdPath) < 0) return -1;
  return WriteBlock(request, mdPath);
}

}  // namespace

int TEBOSpaceSSDCacheCreate(const SSD_CACHE_CREATE_REQ *request, char *mdPath, int size) {
  const AsRoot root;
  if (!request || !request->level || !request->disks || !request->spaceUuid || !mdPath || size < 1 ||
      !HasEnoughDisks(request->level, request->disks->count))
    return FAIL(kErrBadParameter, "bad parameters");
  // Checked before any disk is touched. Equal length is too long as well, because the closing zero
  // needs a byte.
  if (strlen(request->spaceUuid) >= sizeof(TEBO_BLOCK::reference))
    return FAIL(kErrNameTooLong, "Failed to COPY Space UUID into teboblock, space uuid is too long.");
  // Held to the end, so that the cleanup below and the choice of a free path can't cross another
  // creation that takes the same lock.
  CreationLock lock;
  if (lock.Take() < 0) return -1;
  RemoveUnfinishedSpaces();
  Announcement announcement;
  DiskClaims claims;
  // The announcement is last in the chain, so a refused disk or path leaves none behind.
  if (claims.Add(request->disks) < 0 || RefuseCacheDisks(request->disks) < 0 ||
      ChoosePath(request->mdPath, mdPath, size) < 0 || announcement.Make(request->disks) < 0)
    return -1;
  if (MakeCache(*request, mdPath) < 0) {
    const KeepRecord keep;
    return announcement.Fail(), -1;
  }
  if (announcement.Complete() < 0) return -1;
  if (TEBOSpaceMapFileDump() < 0) return FAILED("failed to dump space to file");
  announcement.End();
  if (TEBOHAIsRunning()) TEBOHADumpDiskConfDL(nullptr);
  return 0;
}
