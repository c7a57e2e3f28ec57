#include "common/common.h"

#include <tebosdk/fs.h>
#include <tebosdk/usb.h>
#include <tebosdk/usbbkp.h>
#include <tebosdk/usbcopy.h>

#include "common/tmp_files.h"
#include "common/volumes/external_disks.h"
#include "volume/volume_external.h"

namespace {

constexpr int kLastPartition = 16;

const char *PortName(int portType) { return IsUsbPort(portType) ? "USB" : "eSATA"; }

bool IsInKernel(const char *deviceNumber) {
  USB_DEV_INFO info;
  if (TEBOUSBDevBusnoGetInfo(deviceNumber, &info) == 0) return true;
  return FAIL(kErrNotInKernel, "USB storage device %s is not in kernel.", deviceNumber), false;
}

// Makes sure that nobody else deals with USB disks, as long as this one is there.
std::unique_ptr<FileLock> LockUsbDisks(const char *deviceNumber) {
  constexpr int kTries = 101, kRounds = 60;
  if (!IsInKernel(deviceNumber)) return nullptr;
  for (int i = 0; i < kRounds;
       i++, Pause(1'000'000)) {  // disks that were pulled out give their numbers and folders back
    const int gone = TEBOUSBCheckAllDevUnmount();
    if (gone < 0) return RECORD(kErrFailure), nullptr;
    if (gone == 0) break;
  }
  for (int i = 0; i < kTries; i++) {
    if (!IsInKernel(deviceNumber)) return nullptr;
    auto lock = std::make_unique<FileLock>(LOCK_USBIDMAP | TLIBC_LOCK_EXCLUSIVE, 5);
    if (*lock) return lock;
  }
  return FAIL(kErrLock, "TLIBCFileLock() failed."), nullptr;
}

int RememberDisk(const ExternalTables &tables, const char *disk, const char *deviceNumber, const char *guid) {
  const struct {
    const char *table, *value;
  } kValues[] = {{kApplying, "init"}, {tables.devices, deviceNumber}, {tables.guids, guid}};
  for (const auto &each : kValues)
    if (!SetOwnKeyValue(each.table, disk, each.value))
      return FAIL(kErrWrite, "set %s [%s=%s] failed", each.table, disk, each.value);
  return 0;
}

// Which partitions hold what users put on the disk.
bool IsForUsers(const DISK_PARTITIONS_LAYOUT &layout, const DISK_PARTITION &partition, bool isUsb) {
  enum { kSystemLayout = 2, kSpecialLayout = 3, kOfSpecialDevice = 4 };
  if (partition.number > kLastPartition || (partition.number == 0 && layout.count > 1)) return false;
  if (layout.kind == kSpecialLayout && isUsb) return partition.kind == kOfSpecialDevice;
  return layout.kind != kSystemLayout || partition.number == 3;
}

int MountPartitions(DISK_PARTITIONS_LAYOUT *layout, int number, int portType) {
  int count = 0;
  for (int i = 0; i < layout->count; i++) {
    DISK_PARTITION &partition = layout->partitions[i];
    if (!IsForUsers(*layout, partition, IsUsbPort(portType))) continue;
    const int fsType = TEBOFSTypeGetFromDisk(partition.path);
    if (fsType == FS_HFSPLUS && !TLIBCSupportGet("supporthfsplus")) {
      LOG(LOG_ERR, "Don't mount %s disk %s partition %d (Not support hfs+). ", PortName(portType), layout->disk,
          partition.number);
      continue;
    }
    if (fsType == FS_HFSPLUS) TEBOFSCheck(partition.path);
    if (TLIBVolumeExternalPartMount(&partition, fsType, layout->count <= 2, number, portType) == 0) {
      count++;
      SetOwnKeyValue(kApplying, partition.name, "success");
    } else {
      FAILED_BY("mount %s disk %s partition %d failed.", PortName(portType), layout->disk, partition.number);
    }
  }
  return count;
}

int MountDisk(const char *disk, const char *deviceNumber, const char *guid, int portType) {
  const auto layout = std::make_unique<DISK_PARTITIONS_LAYOUT>();
  if (DiskPartitionsLayoutGet(disk, layout.get()) < 0)
    return FAILED_BY("mount %s disk %s failed.", PortName(portType), disk);
  TLIBVolumeExternalUnmount(disk, 0);
  const ExternalTables &tables = *TablesOfPort(portType);
  if (RememberDisk(tables, disk, deviceNumber, guid) < 0) return -1;
  int number;
  char previousGuid[256];
  if (TEBOExternalRegisterPostFixNumber(disk, &number, previousGuid, sizeof previousGuid, 0, portType) < 0)
    return FAILED_BY("TEBOExternalRegisterPostFixNumber failed.");

  const int mounted = MountPartitions(layout.get(), number, portType);
  if (!IsUsbPort(portType)) return 0;
  USB_DEV_INFO info;
  const bool isThere = TEBOUSBDevGetInfo(disk, &info) == 0;
  if (mounted == 0 && !isThere) {
    LOG(LOG_ERR, "TEBOUSBDevGetInfo(%s) failed. The device may be removed. (0X%X)", disk, TLIBCErrGet());
    if (TEBOUSBRollBackPostFixNumberMap(number, previousGuid) < 0)
      LOG(LOG_ERR, "TEBOUSBRollBackPostFixNumberMap(%d, %s) failed", number, previousGuid);
  }
  if (mounted == 1 && isThere && layout->count <= 2) TLIBUSBCopyStartup(disk, &info);
  return 0;
}

}  // namespace

int VolumeExternalDiskMapSet(char *guidMap, size_t guidMapSize, char *numberMap, size_t numberMapSize, int isUsb) {
  if (INVALID(!guidMap) || INVALID(!numberMap)) return -1;
  const ExternalTables &tables = isUsb ? kUsbTables : kEsataTables;
  const bool fits = CopyText(guidMap, guidMapSize, tables.guids) && CopyText(numberMap, numberMapSize, tables.devices);
  return fits ? 0 : RECORD(kErrBufferTooSmall);
}

int TLIBVolumeExternalMount(const char *disk, const char *deviceNumber, const char *guid) {
  const AsRoot root;
  if (INVALID(!disk) || INVALID(!deviceNumber) || INVALID(!guid)) return -1;
  const int portType = TEBODiskPortCheck(disk);
  if (!TablesOfPort(portType)) return FAIL(kErrBadParameter, "Not USB or ESata Devices");
  std::unique_ptr<FileLock> lock;
  if (IsUsbPort(portType) && !(lock = LockUsbDisks(deviceNumber)))
    return FAILED_BY("Failed to do USB %s preaction (unmount devices not in kernel, get lock)", disk);
  const int result = MountDisk(disk, deviceNumber, guid, portType);
  SetOwnKeyValue(kApplying, disk, "success");
  return result;
}
