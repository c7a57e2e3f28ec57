#include "common/common.h"

#include <tebosdk/disk.h>

#include "disk/disk_internal.h"

int DiskSizeGet(const char *path, uint64_t *sectors) {
  const AsRoot root;
  if (INVALID(!path || !sectors)) return -1;
  Fd disk;
  const int opened = OpenDisk(path, &disk);
  if (opened != 1) return opened;
  const auto bytes = ReadDiskSize(disk, path);
  if (!bytes) return -1;
  *sectors = *bytes / 512;
  return 1;
}

int DiskIsExist(const char *path) {
  if (INVALID(!path)) return -1;
  uint64_t sectors;
  return DiskSizeGet(path, &sectors) == 1;
}

int TEBODiskUSBGetInfo(const char *name, uint64_t *mebibytes) {
  if (INVALID(!name || !mebibytes)) return -1;
  *mebibytes = 0;
  uint64_t sectors;
  if (DiskSizeGet(DevicePath(name).c_str(), &sectors) != 1) return RECORD(kErrDevice);
  *mebibytes = sectors / 2048;
  return 0;
}
