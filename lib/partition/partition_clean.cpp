#include "common/common.h"

#include <tebosdk/disk.h>

#include "partition/partition_internal.h"

int PartitionAddTable(const char *disk) {
  if (!disk) return FAIL(kErrBadParameter, "Bad parameters");
  const int status = RunPartitionTool({"-M1", disk});
  return status == 0 ? 0 : FAILED("Failed to add ms-dos signature to %s, err=%d", disk, status);
}

int PartitionClean(const char *disk, int which) {
  constexpr const char *kRanges[] = {nullptr, "1:2", "3:128", "-1"};
  if (!disk) return FAIL(kErrBadParameter, "Bad parameters");
  const bool deletes = which >= PARTITION_SYSTEM && which <= PARTITION_ALL;
  const bool isDone = !deletes || RunPartitionTool({"--fast-delete", kRanges[which], disk}) == 0;
  return PartitionAddTable(disk) == 0 && isDone ? 0 : -1;
}

int PartitionCleanRAID(const char *disk, int number) {
  char partition[128];
  if (INVALID(!disk || number <= 0)) return -1;
  if (TEBODiskDevicePartitionPathGet(disk, number, partition, sizeof partition) < 0) return -1;
  return Run({"/sbin/mdadm", "--zero-superblock", partition}) == 0 ? 0 : RECORD(kErrCommand);
}
