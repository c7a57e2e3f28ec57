#include "common/common.h"

#include <tebosdk/disk.h>

#include "disk/disk_internal.h"

static int LogicalBlockSize(const char *disk) {
  const std::string path = Format("/sys/block/%s/queue/logical_block_size", disk);
  const auto size = ParseNumber(ReadFirstLine(path).value_or(""));
  if (size) return *size;
  LOG(LOG_ERR, "Fail to fopen [%s]. errno=%m", path.c_str());
  return FAIL(kErrRead, "Fail to get disk logical block size");
}

int DiskInfoGet(const char *name, DISK_INFO **info) {
  if (!name || !info) return FAIL(kErrBadParameter, "bad paramters");
  Heap<DISK_INFO> record(static_cast<DISK_INFO *>(calloc(1, sizeof(DISK_INFO))));
  if (!record) return FAIL(kErrNoMemory, "Failed to calloc for %s, errno=%m", name);
  if (DiskPathParse(name, &record->path) < 0) return FAILED("Failed to parse disk path %s", name);
  char disk[128];
  if (DiskPartitionNumRemove(name, disk, sizeof disk) < 0) return -1;
  const std::string path = DevicePath(disk);
  if (!CopyText(record->device, sizeof record->device, path)) return RECORD(kErrFailure);

  const AsRoot root;
  record->secureErasing = TLIBDiskIsSecureErasing(record->device);
  if (!record->secureErasing) {
    Fd fd;
    const int opened = OpenDisk(record->device, &fd);
    if (opened != 1) return opened;
    const auto size = ReadDiskSize(fd, record->device);
    if (!size) return -1;
    record->size = *size / 512 * 512;
    record->blockSize = LogicalBlockSize(BaseName(record->device));
    if (record->blockSize < 0) return -1;
    const KeepRecord keep;  // a disk may keep these to itself
    TEBOLnxDiskGetModel(record->device, record->model, sizeof record->model);
    record->temperature = TEBODiskTemperatureGet(record->device);
  }
  *info = record.release();
  return 1;
}
