/*
 * Adds disks to the swap array, waits for the rebuild and then removes others, so that the new
 * members are in place before old ones go. Either list may be null, but not both. The first
 * failure ends the call, and changes made until then stay. The system arrays are read twice, since
 * the members found at the start no longer hold after adding.
 */
#include "common/common.h"

#include <tebosdk/disk.h>
#include <tebosdk/partition.h>

#include "base/change.h"
#include "raid/raid_internal.h"

namespace {

int Add(const SystemRaids &system, const char *disk) {
  int status;
  const int isMember = RAIDSystemDiskStatusGet(&system, disk, &status);
  if (isMember < 0) return -1;
  // A disk in neither system array gets its system partitions made anew. One that is already a
  // member keeps them, as its other partition may be in use.
  if (!isMember) {
    if (PartitionClean(disk, 1) < 0) return FAILED("Fail to clean system partition of [%s]", disk);
    if (PartitionCreate(disk, 1, nullptr) < 0) return FAILED("Fail to create system partition of [%s]", disk);
  }
  char partition[128];
  if (TEBODiskDevicePartitionPathGet(disk, 2, partition, sizeof partition) < 0 ||
      RAIDAddRobustCheck(system.swap->path, partition) < 0)
    return FAILED("Fail to add [%s] to swap", disk);
  // The swap list follows once the array has taken the disk; 0 puts a disk on the list, and 1 in
  // Remove() takes it off.
  return TEBODiskAssignToSwap(disk, 0) == 0 ? 0 : FAILED("Fail to add [%s] to swap list", disk);
}

int Remove(const SystemRaids &system, const char *disk) {
  RAID_DISK *member = nullptr;
  // The list names whole disks, while the array holds partitions: the search finds the member
  // whose path is to be removed.
  if (RAIDDiskListSearch(system.swap->disks, disk, &member) != 1)
    return FAIL(kErrNotFound, "Fail to remove [%s] from Swap", disk);
  if (RAIDRemoveDisk(system.swap->path, member->path, 1) < 0) return FAILED("Fail to remove [%s] from Swap", disk);
  return TEBODiskAssignToSwap(disk, 1) == 0 ? 0 : FAILED("Fail to remove [%s] from swap list", disk);
}

}  // namespace

int TLIBRaidSwapDiskSet(PTLIBSZLIST add, PTLIBSZLIST remove) {
  const AsRoot root;
  if (!add && !remove) return FAIL(kErrBadParameter, "Bad parameters");
  const SystemRaids before;
  if (!before) return FAILED("Fail to get system RAID info");
  for (int i = 0; add && i < add->count; i++)
    if (Add(before, add->items[i]) < 0) return -1;
  // Degraded is good enough to go on, as the swap array may have fewer members than slots.
  if (RAIDRebuildingWait(before.swap->path, RAID_NORMAL | RAID_DEGRADED) < 0)
    return FAILED("RAID [%s] rebuild error. Stop waiting", before.swap->path);
  if (!remove) return 0;

  const ChangeLock lock("/dev/md1", kRaidLockSeconds);  // from the count to the last change
  if (lock.Code()) return FAIL(lock.Code(), "Others change the swap array");
  const SystemRaids after;
  if (!after) return FAILED("Fail to get Swap RAID info");
  const int active = RAIDDiskCount(after.swap->disks, RAID_DISK_IN_SYNC);
  // At least one active member must remain: 2 active and 2 to remove is refused, 3 and 2 goes on.
  if (active <= remove->count) {
    return FAIL(kErrFailure, "Active Swap device number [%d] is less than remove device number [%d], remove abort",
                active, remove->count);
  }
  for (int i = 0; i < remove->count; i++)
    if (Remove(after, remove->items[i]) < 0) return -1;
  return 0;
}
