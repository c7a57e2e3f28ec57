#include "common/common.h"

#include <tebosdk/usb.h>

#include "common/tmp_files.h"
#include "common/volumes/external_disks.h"
#include "common/volumes/mapped_share.h"
#include "common/volumes/mount_usage.h"
#include "volume/volume_external.h"

namespace {

constexpr char kUsbDisk[] = "USB Disk ", kSdCard[] = "SD Card ", kEsataDisk[] = "External SATA Disk";

struct ExternalDisk {
  const char *name;
  bool isUsb, isCardReader;
  int number;  // -1 unknown
  std::string guid;

  std::string Title() const {
    if (isCardReader) return std::string(kSdCard) + "1";
    return (isUsb ? kUsbDisk : kEsataDisk) + (number > 0 ? std::to_string(number) : "");
  }
  std::string Title(int partition) const {
    return partition > 0 ? Title() + Format(" Partition %d", partition) : Title();
  }
};

ExternalDisk Examine(const char *name, bool isUsb) {
  ExternalDisk disk = {name, isUsb, TEBOUsbIsCardreader(name) == 1, -1, {}};
  disk.guid = OwnKeyValue((isUsb ? kUsbTables : kEsataTables).guids, name).value_or("");
  if (TEBOIDevGetPostfixNumber(name, &disk.number, isUsb ? EXTERNAL_USB_DEVICE : EXTERNAL_SATA_DEVICE) < 0) {
    LOG(LOG_ERR, "Dev:%s cannot find PostfixNumber.", name);
    disk.number = -1;
  }
  return disk;
}

bool IsReadable(const char *disk) {
  uint64_t mebibytes;
  char sector[512];
  return TEBODiskUSBGetInfo(disk, &mebibytes) == 0 && TEBOReadOneSectorFromDev(disk, 0, sector) == 0;
}

// The name that users know a mounted partition by, and its folder where that was chosen.
MappedShare ShareOf(const ExternalDisk &disk, const std::string &mountPoint, int partition) {
  if (!disk.guid.empty())
    if (auto share = FindMappedShare(disk.guid + "|" + MappedSuffix(mountPoint))) return *std::move(share);
  const std::string word = disk.isUsb ? "usbshare" : "satashare";
  const size_t at = mountPoint.find(word);
  if (at == std::string::npos) return {};
  if (disk.isCardReader) return {partition < 1 ? "sdshare1" : Format("sdshare1-%d", partition), {}};
  std::string name = mountPoint.substr(at);
  if (disk.isUsb && name == word && disk.number > 0) name += std::to_string(disk.number);
  return {name, {}};
}

// Both records of a mounted partition have these members.
template <class Record>
void Describe(const ExternalDisk &disk, const Mount &mount, int partition, Record *record) {
  const MappedShare share = ShareOf(disk, mount.path, partition);
  const MountUsage usage = UsageOf(mount);
  record->total = usage.total;
  record->used = usage.used;
  record->status = usage.status;
  CopyText(record->share, sizeof record->share, share.name);
  CopyText(record->sharePath, sizeof record->sharePath, share.path);
  CopyText(record->fsType, sizeof record->fsType, mount.type == "fuseblk" ? "ntfs" : mount.type);
  CopyText(record->path, sizeof record->path, mount.path);
}

}  // namespace

int TEBODiskDevPartsGetVolInfo(const char *name, EXT_DISK_VOL_INFO *info, int isUsb) {
  const AsRoot root;
  if (!name || !*name || !info) return RECORD(kErrBadParameter);
  *info = {};
  info->number = -1;
  const auto mounts = ReadMounts();
  if (!mounts) return -1;
  const ExternalDisk disk = Examine(name, isUsb != 0);
  info->number = disk.number;
  CopyText(info->name, sizeof info->name, disk.Title());
  for (const Mount &mount : *mounts) {
    const auto partition = PartitionOnDisk(mount.source, name);
    if (!partition || mount.type == "aufs" || info->count == EXT_PARTS_MAX) continue;
    EXT_PART_VOL_INFO &part = info->parts[info->count];
    part.number = *partition > 0 ? *partition : -1;
    Describe(disk, mount, *partition, &part);
    CopyText(part.name, sizeof part.name, disk.Title(*partition));
    part.mounted = 1;
    info->shares[info->count++] = part.share;
  }
  if (info->count > 0 && (disk.number < 0 || !IsReadable(name))) info->status = 2;
  uint64_t sectors = 0;
  if (DiskSizeGet(PartitionPath(name, 0).c_str(), &sectors) != 1) LOG(LOG_ERR, "failed to get disk '%s' size", name);
  info->size = sectors / 2048;
  return 0;
}

int TEBODiskUSBDevGetVolInfo(const char *name, USB_DISK_VOL_INFO *info) {
  const AsRoot root;
  if (!name || !*name || !info) return RECORD(kErrBadParameter);
  *info = {};
  const auto mounts = ReadMounts();
  if (!mounts) return -1;
  const ExternalDisk disk = Examine(name, true);
  const auto found = std::find_if(mounts->begin(), mounts->end(), [name](const Mount &mount) {
    return mount.type != "aufs" && PartitionOnDisk(mount.source, name);
  });
  if (found != mounts->end()) {
    Describe(disk, *found, *PartitionOnDisk(found->source, name), info);
    if (!*info->sharePath) CopyText(info->sharePath, sizeof info->sharePath, found->path);
  }
  if ((found == mounts->end() && disk.number < 0) || !IsReadable(name)) info->status = std::max(info->status, 2);
  const bool isLost = found == mounts->end() && disk.number < 0;
  CopyText(info->name, sizeof info->name,
           isLost ? "USB Crashed disk" : kUsbDisk + (disk.number > 0 ? std::to_string(disk.number) : ""));
  return 0;
}
