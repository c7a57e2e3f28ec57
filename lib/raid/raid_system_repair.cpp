/*
 * Puts a disk into the system arrays, its first partition into root and its second into swap if
 * the disk is on the swap list. Adding does so without a look at the present state, while
 * repairing asks for it and does just what each array needs. Root comes first, and a failure there
 * leaves swap as it is.
 */
#include "common/common.h"

#include <tebosdk/disk.h>

#include "raid/raid_internal.h"

namespace {

constexpr int kRootPartition = 1, kSwapPartition = 2;

std::string PartitionOf(const char *disk, int number) {
  char path[128];
  return TEBODiskDevicePartitionPathGet(disk, number, path, sizeof path) == 0 ? path : "";
}

// A faulty member is removed and then added again, since the array still lists it; an absent one
// is just added. In any other state nothing happens and the result is 0.
int RepairMember(const RAID_INFO *info, const std::string &partition, int status) {
  if (status & (RAID_DISK_FAULTY | RAID_DISK_ERROR) && RAIDRemoveDisk(info->path, partition.c_str(), 0) < 0)
    return FAILED("Fail to remove disk from system raid");
  if (status & (RAID_DISK_FAULTY | RAID_DISK_ERROR | RAID_DISK_ABSENT) &&
      RAIDAddRobustCheck(info->path, partition.c_str()) < 0)
    return FAILED("Fail to add disk to system raid");
  return 0;
}

}  // namespace

int RAIDSystemAdd(const char *disk) {
  if (!disk) return FAIL(kErrBadParameter, "Bad parameters");
  if (RAIDAdd("/dev/md0", PartitionOf(disk, kRootPartition).c_str()) < 0)
    return FAILED("Failed to add %s into /dev/md0", disk);
  if (TEBODiskIsDiskAssignedToSwap(disk) >= 1 && RAIDAdd("/dev/md1", PartitionOf(disk, kSwapPartition).c_str()) < 0)
    return FAILED("Failed to add %s into /dev/md1", disk);
  return 0;
}

int RAIDSystemRepair(const RAID_SYSTEM *system, const char *disk) {
  int root, swap;
  // This also checks the pointers, so system and disk can be used below.
  if (RAIDSystemDiskStatusDetailGet(system, disk, &root, &swap) < 0)
    return FAILED("Fail to get detail of raid system disk status");
  if (RepairMember(system->root, PartitionOf(disk, kRootPartition), root) < 0)
    return FAILED("Fair to repair system raid(Root)");

  const std::string partition = PartitionOf(disk, kSwapPartition);
  if (TEBODiskIsDiskAssignedToSwap(disk) >= 1)
    return RepairMember(system->swap, partition, swap) == 0 ? 0 : FAILED("Fair to repair system raid(Swap)");
  // A disk off the swap list doesn't belong in the swap array, so here repairing means removing it
  // if it is still there.
  if (swap != RAID_DISK_ABSENT && RAIDRemoveDisk(system->swap->path, partition.c_str(), 1) < 0)
    return FAILED("Failed to remove dev %s from raid %s", partition.c_str(), system->swap->path);
  return 0;
}
