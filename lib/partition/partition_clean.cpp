#include "common/common.h"

#include <tebosdk/disk.h>
#include <tebosdk/raid.h>

#include "common/spaces/disk_users.h"
#include "partition/partition_internal.h"

int PartitionAddTable(const char *disk) {
  const AsRoot root;
  if (!disk) return FAIL(kErrBadParameter, "Bad parameters");
  // The table would stand in the boot sector of a file system, and pass for a part of it.
  constexpr unsigned char kBlank[512] = {};
  if (TEBOIsUSBDiskFATNoPartition(disk) && (RefuseDiskInUse(disk) < 0 || TEBOWriteOneSectorToDev(disk, 0, kBlank) < 0))
    return -1;
  const int status = RunPartitionTool(disk, {"-M1"});
  return status == 0 ? 0 : FAILED("Failed to add ms-dos signature to %s, err=%d", disk, status);
}

int PartitionClean(const char *disk, int which) {
  constexpr const char *kRanges[] = {nullptr, "1:2", "3:128", "-1"};
  if (!disk) return FAIL(kErrBadParameter, "Bad parameters");
  if (which == PARTITION_ALL && LeaveOldArray(disk) < 0) return -1;
  const bool deletes = which >= PARTITION_SYSTEM && which <= PARTITION_ALL;
  const bool isDone = !deletes || RunPartitionTool(disk, {"--fast-delete", kRanges[which]}) == 0;
  return PartitionAddTable(disk) == 0 && isDone ? 0 : -1;
}

int PartitionCleanRAID(const char *disk, int number) {
  char partition[128];
  if (INVALID(!disk || number <= 0)) return -1;
  if (TEBODiskDevicePartitionPathGet(disk, number, partition, sizeof partition) < 0) return -1;
  return RAIDSBClean(partition);
}
