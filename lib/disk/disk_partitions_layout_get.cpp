#include "common/common.h"

#include <tebosdk/disk.h>
#include <tebosdk/partition.h>

#include "common/kernel/partitions.h"

namespace {

enum LayoutKind { kForeign = 1, kSystem = 2, kSpecial = 3 };
enum PartitionKind { kWholeDisk = 1, kOrdinary = 2, kData = 3, kOfSpecialDevice = 4 };

int KindOf(int number, int layout, int special) {
  if (number == 0) return kWholeDisk;
  if (layout == kSystem && number == 3) return kData;
  if (layout == kSpecial && number == special) return kOfSpecialDevice;
  return kOrdinary;
}

}  // namespace

int DiskPartitionsLayoutGet(const char *name, DISK_PARTITIONS_LAYOUT *layout) {
  const AsRoot root;
  if (!layout || !name || strlen(name) < 2) {
    return FAIL(kErrBadParameter, "bad paramters pTeboPartitionLayout[%p] szDevName[%s]", static_cast<void *>(layout),
                name ? name : "NULL");
  }
  *layout = {};
  const auto listed = ReadPartitions();
  if (!listed) return -1;
  int special = -1;
  if (BlTEBOCheckPartitionLayout(name, 0, nullptr) || BlTEBOCheckPartitionLayout(name, 1, nullptr))
    layout->kind = kSystem;
  else
    layout->kind = (special = TEBOCheckSpecialDevice(name)) < 0 ? kForeign : kSpecial;
  CopyText(layout->disk, sizeof layout->disk, name);

  for (const auto &[major, minor, kibibytes, device] : *listed) {
    if (layout->count == DISK_PARTITIONS_MAX) break;
    char disk[32];
    if (DiskPartitionNumRemove(device.c_str(), disk, sizeof disk) < 0) {
      LOG(LOG_ERR, "Failed to remove partition number.");
      continue;
    }
    if (strcmp(disk, name) != 0) continue;
    DISK_PARTITION &partition = layout->partitions[layout->count++];
    partition.major = static_cast<int32_t>(major);
    partition.minor = static_cast<int32_t>(minor);
    partition.kibibytes = kibibytes;
    partition.number = ParseNumber(device.substr(strlen(name))).value_or(0);
    partition.kind = KindOf(partition.number, layout->kind, special);
    CopyText(partition.disk, sizeof partition.disk, name);
    CopyText(partition.name, sizeof partition.name, device);
    CopyText(partition.path, sizeof partition.path, "/dev/" + device);
  }
  return 0;
}
