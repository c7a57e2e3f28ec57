#include "common/common.h"

#include <tebosdk/disk.h>
#include <tebosdk/ha.h>

namespace {

constexpr char kDiskInfo[] = "/var/lib/ha//disk_info";

// 1 when a partition's disk is the one that belongs in its place, 0 when it is another, -1 on failure.
int IsOwnDisk(const char *partition, const char *disk, const StringHash &serials) {
  DISK_PATH path;
  if (DiskPathParse(partition, &path) < 0) return FAILED("Failed to get disk info.\n");
  int container, slot;
  if (DiskGetLocation(&path, partition, &container, &slot) < 0) return FAILED("Failed to get the disk location");
  char serial[256];
  if (DiskSerialGet(disk, serial, sizeof serial) < 0) return FAILED("Failed to get serial: %s.", disk);
  const std::string place = Format("%d-%d", container, slot);
  const char *expected = serials[place.c_str()];
  if (expected && Trim(expected) == serial) return 1;
  LOG(LOG_ERR, "%s has wrong serial. -%s-:-%s-.", place.c_str(), expected ? expected : "", serial);
  return 0;
}

}  // namespace

int TEBOHAFilterPartition(PTLIBSZLIST partitions) {
  const AsRoot root;
  if (!partitions) return FAIL(kErrBadParameter, "%s", strerror(EINVAL));
  if (!TEBOHAIsRunning()) return 0;
  if (!TLIBCFileExist(kDiskInfo)) return FAIL(kErrNotFound, "disk info file not exist.");
  StringHash serials;
  if (!serials) return FAIL(kErrNoMemory, "Failed to alloc.");
  if (TLIBCFileGetSection(kDiskInfo, "DiskSerial", &serials.get) < 1)
    return FAIL(kErrSectionAbsent, "Failed to get %s.", "DiskSerial");

  std::string own, foreign;  // the last disk of each kind: partitions of one disk follow each other
  for (int i = partitions->count - 1; i >= 0; i--) {
    const char *partition = TLIBCSzListGet(partitions, i);
    if (!partition) return FAIL(kErrBadParameter, "%s", strerror(EINVAL));
    char disk[128];
    if (DiskPartitionNumRemove(partition, disk, sizeof disk) < 0)
      return FAILED("Failed to get dev path: %s.", partition);
    if (disk != own && disk != foreign) {
      const int isOwn = IsOwnDisk(partition, disk, serials);
      if (isOwn < 0) return -1;
      (isOwn ? own : foreign) = disk;
    }
    if (disk == foreign) TLIBCSzListRemove(partitions, i);
  }
  return 0;
}
