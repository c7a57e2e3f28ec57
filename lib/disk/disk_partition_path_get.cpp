#include "common/common.h"

#include <tebosdk/disk.h>

#include "disk/disk_internal.h"

int TEBODiskDevicePartitionNameGet(const char *disk, int partition, char *name, size_t size) {
  if (!disk || partition < 1 || !name || size == 0) {
    return FAIL(kErrBadParameter, "out put szPartitionPath can not be NULL and path length can't be zero");
  }
  if (strncmp(disk, "/dev/", 5) == 0) disk += 5;
  if (strncmp(disk, "teboboot", 8) == 0) {
    return FAIL(kErrBadParameter, "we don't generate teboboot partition name here");
  }
  return CopyText(name, size, Format("%s%d", disk, partition)) ? 0 : RECORD(kErrFailure);
}

int TEBODiskDevicePartitionPathGet(const char *disk, int partition, char *path, size_t size) {
  if (!disk || partition < 1 || !path || size == 0) {
    return FAIL(kErrBadParameter, "out put szPartitionPath can not be NULL and path length can't be zero");
  }
  char name[128];
  if (TEBODiskDevicePartitionNameGet(disk, partition, name, sizeof name) < 0) {
    return FAILED("fail to get device partition name");
  }
  return CopyText(path, size, DevicePath(name)) ? 0 : RECORD(kErrFailure);
}
