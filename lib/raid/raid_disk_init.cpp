/*
 * Prepares a disk in one of two ways: mode 2 only clears its partitions, while mode 1 makes it a
 * member of the system array and then gives it a data partition. JoinSystem wipes the disk before
 * it creates anything, so the data partition has to come last or it would be lost again.
 */
#include "common/common.h"

#include <tebosdk/partition.h>

#include "raid/raid_internal.h"

static int JoinSystem(const char *disk) {
  if (PartitionClean(disk, 3) < 0)
    return FAILED("Failed to clean all partition of %s, errno=0x%X", disk, TLIBCErrGet());
  if (PartitionCreate(disk, 1, nullptr) < 0)
    return FAILED("Failed to create system partition of %s, errno=0x%X", disk, TLIBCErrGet());
  if (RAIDSystemAdd(disk) < 0)
    return FAILED("Failed to insert system partition of %s, errno=0x%X", disk, TLIBCErrGet());
  return 0;
}

int RAIDDiskInit(const char *disk, int mode) {
  if (!disk || (mode != 1 && mode != 2)) return FAIL(kErrBadParameter, "Bad parameters");
  if (mode == 2) {
    return PartitionClean(disk, 3) == 0 ? 0
                                        : FAILED("Failed to clean partition of %s, errno=0x%X", disk, TLIBCErrGet());
  }
  const SystemRaids system;
  if (!system) return FAILED("Failed to get system RAID info for %s, errno=0x%X", disk, TLIBCErrGet());
  int status;
  const int isMember = RAIDSystemDiskStatusGet(&system, disk, &status);
  // A disk that already is a member skips JoinSystem and so keeps its partitions.
  if (isMember < 0 || (!isMember && JoinSystem(disk) < 0)) return -1;
  if (PartitionCreate(disk, 2, nullptr) < 0)
    return FAILED("Failed to create data partition of %s, errno=0x%X", disk, TLIBCErrGet());
  return 0;
}
