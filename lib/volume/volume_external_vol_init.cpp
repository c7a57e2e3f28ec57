#include "common/common.h"

#include <tebosdk/fs.h>
#include <tebosdk/partition.h>
#include <tebosdk/usb.h>

#include "common/tmp_files.h"
#include "common/volumes/external_disks.h"
#include "volume/volume_external.h"

namespace {

constexpr char kWipe[] = "/sbin/wipefs";

bool CanMake(int fsType, bool onlyPartition) {
  char options[64];
  const int last = onlyPartition ? FS_EXT4 : FS_BTRFS;  // the partition table's types
  return fsType >= 0 && fsType <= last && TEBOFSMKFSOptGet(fsType, options, sizeof options) == 0;
}

// The last question before the first write: only a device that nobody uses can be had like this. Opened to be written, it would
// get the device manager's attention, which brings old arrays back.
int CheckIsFree(const std::string &device, Place caller = Here()) {
  if (Open(device.c_str(), O_RDONLY | O_EXCL)) return 0;
  return FAIL_AT(caller, kErrOpen, "Failed to open device '%s', err '%m' ", device.c_str());
}

// Signs of what was there before would outlive a new file system of another type.
int MakeFs(const std::string &device, int fsType, Place caller = Here()) {
  if (CheckIsFree(device, caller) < 0) return -1;
  if (Run({kWipe, "-a", device}) != 0) return FAIL_AT(caller, kErrCommand, "Failed to wipe %s", device.c_str());
  return TEBOFSMKExternalFS(device.c_str(), fsType) == 0
             ? 0
             : FAIL_AT(caller, kErrCommand, "TEBOFSMKExternalFS failed. dev:%s, type:%d", device.c_str(), fsType);
}

int FormatPartition(const char *disk, int number, int fsType, int portType) {
  const std::string device = PartitionPath(disk, number), diskPath = PartitionPath(disk, 0);
  if (TEBOSinglePartUnMount(disk, number) < 0) return FAILED("unmount partition failed. dev:%s", device.c_str());
  if (CheckIsFree(device) < 0) return -1;
  // If the whole disk was half of a mirror, the other half must not take it back as it was.
  const auto marks = FindArrayMarks(diskPath);
  if (!marks) return -1;
  for (const std::string &mark : *marks)
    if (Run({kWipe, "-f", "-o", mark, diskPath}) != 0) return FAIL(kErrCommand, "%s is still in an array", disk);
  if (MakeFs(device, fsType) < 0) return -1;
  if (TEBOPartitionModifyPartitionFSType(diskPath.c_str(), number, fsType) < 0)
    return FAILED_BY("TEBOPartitionModifyPartitionFSType failed. disk name:%s, partation:%d, type:%d", diskPath.c_str(),
                     number, fsType);
  if (TEBOSinglePartMount(disk, number, fsType, IsUsbPort(portType) ? EXTERNAL_USB_DEVICE : portType) < 0)
    return FAILED_BY("Failed to Mount %s Device :%s After Format", IsUsbPort(portType) ? "USB" : "ESATA", disk);
  return 0;
}

// One partition over the whole disk.
int PartitionDisk(const std::string &disk, int fsType, Place caller = Here()) {
  constexpr int kCreate = 1, kVfat = 0xb, kLinux = 0x83;
  const PARTITION_SPEC whole = {1, fsType == FS_VFAT ? kVfat : kLinux, 256, 0};
  if (CheckIsFree(disk, caller) < 0) return -1;
  if (PartitionClean(disk.c_str(), PARTITION_ALL) == 0 && Run({kWipe, "-a", disk}) == 0 &&
      PartitionExec(kCreate, disk.c_str(), &whole) == 0)
    return 0;
  return FAIL_AT(caller, kErrCommand, "Failed to format entire disk %s.", disk.c_str());
}

bool IsMounted(const char *disk) {
  const auto mounts = ReadMounts();
  return mounts && std::any_of(mounts->begin(), mounts->end(),
                               [disk](const Mount &mount) { return PartitionOnDisk(mount.source, disk).has_value(); });
}

int FormatDisk(const char *disk, int fsType, int portType) {
  const ExternalTables &tables = *TablesOfPort(portType);
  const auto guid = OwnKeyValue(tables.guids, disk), deviceNumber = OwnKeyValue(tables.devices, disk);
  if (!guid || !deviceNumber) return FAIL(kErrKeyAbsent, "Failed to Get Device GUID from %s [%s].", tables.guids, disk);
  int number = -1;
  TEBOIDevGetPostfixNumber(disk, &number, portType);
  if (TLIBVolumeExternalUnmount(disk, 1) < 0) return FAILED_BY("TEBOPartsVolUnMount() failed!!");
  // Nobody else gets the disk's number meanwhile.
  if (number > 0 && TEBOExternalRegisterPostFixNumber(disk, nullptr, nullptr, 0, number, portType) < 0) return -1;
  bool isMade = false;
  // The device manager looks at a disk that was written to, and may take its new partition away for a moment.
  for (int i = 0; i < 2 && !isMade; i++)
    isMade = PartitionDisk(PartitionPath(disk, 0), fsType) == 0 && MakeFs(PartitionPath(disk, 1), fsType) == 0;
  if (isMade) {
    if (TLIBVolumeExternalMount(disk, deviceNumber->c_str(), guid->c_str()) == 0 && IsMounted(disk)) return 0;
    FAILED_BY("Failed to Mount %s Device :%s After Format,", IsUsbPort(portType) ? "USB" : "eSATA", disk);
  }
  if (number > 0) FreeNumber(disk, number, portType);
  return -1;
}

}  // namespace

int TLIBVolumeExternalVolInit(const char *name, int fsType) {
  const AsRoot root;
  if (fsType == FS_DEFAULT) fsType = TEBOFSDefaultTypeGet();
  if (INVALID(!name) || INVALID(fsType < 0) || INVALID(fsType >= FS_TYPE_COUNT)) return -1;
  const int portType = TEBODiskPortCheck(name);
  if (!TablesOfPort(portType)) return FAIL(kErrPortType, "TEBOExternalVolInit: Only eSATA and USB is supported");
  char disk[32];
  const int number = TEBODiskPartitionNumGet(name, disk, sizeof disk);
  if (number < 0) return FAILED_BY("Failed to Get szDiskName from szDevName=%s", name);
  if (!CanMake(fsType, number > 0)) return FAIL(kErrFsNotSupported, "%s can't be made on %s", rgszFsType[fsType], name);
  return number > 0 ? FormatPartition(disk, number, fsType, portType) : FormatDisk(disk, fsType, portType);
}
