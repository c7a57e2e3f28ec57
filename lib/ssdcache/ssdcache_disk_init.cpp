/*
 * Turns disks into single partitions from which an array of SSDs can be made. RefuseCacheDisks
 * only looks, and creation calls it early; TEBOSpaceSSDCacheDiskInit repeats the checks before it
 * changes anything. Each disk then leaves the root and swap arrays, loses its partitions and gets
 * a new one, whose path joins the list for the caller.
 */
#include "common/common.h"

#include <tebosdk/disk.h>
#include <tebosdk/ha.h>
#include <tebosdk/partition.h>

#include "common/spaces/disk_users.h"
#include "common/spaces/system_arrays.h"
#include "ssdcache/ssdcache_internal.h"

namespace {

// The system must keep a sound member when these disks have left.
int RefuseLastMembers(const RAID_INFO &raid, PTLIBSZLIST disks, const char *name) {
  // Only members in sync count, and only these lower the number. With 3 in sync and 2 of them
  // listed, 1 is left and the disks may go; with 2 in sync and both listed, it reaches 0 and the
  // second is refused.
  int left = RAIDDiskCount(raid.disks, RAID_DISK_IN_SYNC);
  for (int i = 0; i < disks->count; i++) {
    RAID_DISK *member = nullptr;
    const int found = RAIDDiskListSearch(raid.disks, disks->items[i], &member);
    if (found < 0) return -1;
    if (found == 1 && member->status == RAID_DISK_IN_SYNC && --left == 0)
      return FAIL(kErrDiskInSpace, "Not enough %s device. Can't remove [%s] from %s", name, disks->items[i],
                  BaseName(raid.path));
  }
  return 0;
}

// A disk that isn't a member is no error, as found is 0 then. The array is given the path of its
// member, not that of the disk.
int Leave(const RAID_INFO &raid, const char *disk, const char *name) {
  RAID_DISK *member = nullptr;
  const int found = RAIDDiskListSearch(raid.disks, disk, &member);
  if (found < 1) return found;
  return RAIDRemoveDisk(raid.path, member->path, 1) == 0 ? 0
                                                         : FAILED_BY("Fail to remove [%s] from %s device.", disk, name);
}

// The disk must be out of both arrays and off the swap list before its partitions are cleaned, as
// these may still be in use. The start is shared by all disks of a call: if the other machine
// reports 0, 4096 and 0 for three disks, they start at 2048, 4096 and 4096.
int Prepare(const RAID_SYSTEM &system, const char *disk, uint64_t &start, StringList &partitions) {
  if (Leave(*system.root, disk, "root") < 0 || Leave(*system.swap, disk, "swap") < 0) return -1;
  if (TLIBCSupportGet("support_config_swap") && TEBODiskAssignToSwap(disk, 1) < 0)
    return FAILED_BY("Fail to remove [%s] from swap list.", disk);
  if (PartitionClean(disk, PARTITION_ALL) < 0) return -1;
  LOG(LOG_ERR, "[INFO] Clean all partitions of [%s]", disk);
  // Both machines of a pair have it at the same place.
  if (const uint64_t other = TEBOHAIsRunning() ? TEBOHAGetRemoteSSDCachePartOffsetDL(disk) : 0) start = other;
  const PARTITION_SPEC whole = {1, 0xFD, start, 0};
  if (PartitionExec(1, disk, &whole) < 0) return FAILED_BY("failed to create ssd cache on disk [%s].", disk);
  char partition[128];
  if (TEBODiskDevicePartitionPathGet(disk, 1, partition, sizeof partition) < 0) return -1;
  if (!partitions.Push(partition)) return RECORD(kErrNoMemory);
  LOG(LOG_ERR, "[INFO] Create [%s]", partition);
  return 0;
}

}  // namespace

int RefuseCacheDisks(PTLIBSZLIST disks) {
  const int isUsed = TEBOSpaceDiskIsInUse(disks);
  if (isUsed < 0 || RefuseDisksInUse(disks, kBays) < 0) return -1;
  if (isUsed) return FAIL(kErrDiskInSpace, "a space uses one of the disks");
  const SystemArrays system;
  if (!system.isRead) {
    LOG(LOG_DEBUG, "Can not render volume status since System RAID can NOT be open.");
    return -1;
  }
  return RefuseLastMembers(*system.root, disks, "root") < 0 ? -1 : RefuseLastMembers(*system.swap, disks, "swap");
}

int TEBOSpaceSSDCacheDiskInit(PTLIBSZLIST disks, PTLIBSZLIST *partitions) {
  const AsRoot root;
  if (!disks || !partitions) return FAIL(kErrBadParameter, "Bad parameters");
  if (RefuseCacheDisks(disks) < 0) return -1;
  const SystemArrays system;
  if (!system.isRead) return -1;
  // Owns the paths until all disks are done. A failure leaves the caller's pointer alone, though
  // the disks prepared before it stay changed; on success the list passes to the caller, who must
  // free it.
  StringList made;
  uint64_t start = 2048;
  for (int i = 0; i < disks->count; i++)
    if (Prepare(system, disks->items[i], start, made) < 0) return -1;
  *partitions = std::exchange(made.get, nullptr);
  return 0;
}
