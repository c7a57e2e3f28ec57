#include "common/common.h"

#include <tebosdk/disk.h>
#include <tebosdk/raid.h>

#include "base/change.h"
#include "disk/disk_internal.h"

// 1 when the disk was a member and has left, 0 when it was none, -1 when it has to stay.
static int Leave(const RAID_INFO *array, const char *name, const char *use) {
  RAID_DISK *member = nullptr;
  if (RAIDDiskListSearch(array->disks, DevicePath(name).c_str(), &member) != 1) return 0;
  // A broken one may leave the last sound one.
  if (RAIDDiskCount(array->disks, RAID_DISK_IN_SYNC) <= 1 && member->status == RAID_DISK_IN_SYNC)
    return FAIL(kErrFailure, "Not enough %s device. Can't remove [%s] from md%d", use, name, array->number);
  if (RAIDRemoveDisk(array->path, member->path, 1) == 0) return 1;
  return FAILED_BY("Fail to remove [%s] from %s device. ", name, use);
}

int TLIBDiskRemoveFromSysAndSwap(const char *name) {
  const AsRoot asRoot;
  constexpr int kSeconds = 60;
  if (INVALID(!name)) return -1;
  // Two disks that leave at once would each find the other still there.
  const ChangeLock rootLock("/dev/md0", kSeconds), swapLock("/dev/md1", kSeconds);
  for (const ChangeLock *lock : {&rootLock, &swapLock})
    if (lock->Code()) return FAIL(lock->Code(), "Others change the system arrays");
  RAID_SYSTEM system;
  if (RAIDSystemGet(&system) < 0) return -1;
  const int root = Leave(system.root, name, "root");
  const int swap = root < 0 ? 0 : Leave(system.swap, name, "swap");  // the disk stays in use
  RAIDSystemFree(&system);
  return root == 1 || swap == 1;
}
