/*
 * Reads the two system arrays, /dev/md0 for root and /dev/md1 for swap, as a pair, and judges a
 * disk by its state in both. The pair is either complete or, after a failure, empty. The detailed
 * query gives the raw state in each array; the simple one boils both down to absent, normal or
 * damaged.
 */
#include "common/common.h"

#include <tebosdk/disk.h>

#include "raid/raid_internal.h"

int RAIDSystemGet(RAID_SYSTEM *system) {
  if (INVALID(!system)) return -1;
  *system = {ReadRaid("/dev/md0").release(), nullptr};
  // Swap is read just if root was found, so the log can name the array that failed.
  if (system->root) system->swap = ReadRaid("/dev/md1").release();
  if (system->swap) return 0;
  LOG(LOG_ERR, "Failed to get information of %s, errno=0x%X.", system->root ? "/dev/md1" : "/dev/md0", TLIBCErrGet());
  RAIDSystemFree(system);
  return RECORD(kErrQuery);
}

void RAIDSystemFree(RAID_SYSTEM *system) {
  if (!system) return;
  RAIDInfoFree(std::exchange(system->root, nullptr));
  RAIDInfoFree(std::exchange(system->swap, nullptr));
}

// The state of the array's member on a disk.
static int StatusOn(const RAID_INFO *info, const char *disk) {
  RAID_DISK *member = nullptr;
  return RAIDDiskListSearch(info->disks, disk, &member) == 1 ? member->status : RAID_DISK_ABSENT;
}

int RAIDSystemDiskStatusDetailGet(const RAID_SYSTEM *system, const char *disk, int *rootStatus, int *swapStatus) {
  if (INVALID(!system || !system->root || !system->swap || !disk || !rootStatus || !swapStatus)) return -1;
  *rootStatus = StatusOn(system->root, disk);
  *swapStatus = StatusOn(system->swap, disk);
  // Membership in one of the two arrays is enough.
  return *rootStatus != RAID_DISK_ABSENT || *swapStatus != RAID_DISK_ABSENT;
}

int RAIDSystemDiskStatusGet(const RAID_SYSTEM *system, const char *disk, int *status) {
  constexpr int kDamaged = 2, kNotSound = RAID_DISK_ABSENT | RAID_DISK_FAULTY | RAID_DISK_ERROR;
  if (INVALID(!status)) return -1;
  int root, swap;
  const int isMember = RAIDSystemDiskStatusDetailGet(system, disk, &root, &swap);
  if (isMember < 0) return FAILED("Fail to get system disk detail status");
  if (!isMember) {
    *status = RAID_DISK_ABSENT;
    return 0;
  }
  const int isSwapDisk = TEBODiskIsDiskAssignedToSwap(disk);
  // A disk on the swap list must be sound in the swap array, and one off the list must not be in
  // it. So a disk with a sound root member that was taken off the list but is still in /dev/md1
  // counts as damaged, as does one whose assignment can't be read.
  const bool swapIsSound = isSwapDisk >= 1 ? !(swap & kNotSound) : isSwapDisk == 0 && swap == RAID_DISK_ABSENT;
  *status = !(root & kNotSound) && swapIsSound ? RAID_NORMAL : kDamaged;
  return 1;
}
