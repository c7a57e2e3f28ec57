#include "common/common.h"

#include <tebosdk/log.h>
#include <tebosdk/service.h>
#include <tebosdk/servicedata.h>
#include <tebosdk/sysnotify.h>
#include <tebosdk/usb.h>
#include <tebosdk/usbcopy.h>

#include "common/spaces/disk_users.h"
#include "common/tmp_files.h"
#include "common/volumes/external_disks.h"
#include "volume/volume_external.h"

static void TellOfBadEject(const char *disk) {
  TEBOLogSet1(1, 2, 0x1230000E, disk, "", "", "");
  StringHash values;
  if (values && values.Set("%DEVICE_NAME%", disk))
    TEBOSysNotifySendNotifiction("DeviceEjectedImproperly", &values.get);
  else
    LOG(LOG_ERR, "Failed to TLIBCSzHashSetValue");
}

// Whether another disk with the same identifier is in the machine, or still mounted though it was pulled out.
static bool HasTwin(const std::string &disk, const ExternalTables &tables) {
  const KeepRecord keep;
  const StringHash guids;
  PTLIBSZHASH pairs = guids.get;
  const StringList disks;
  PTLIBSZLIST names = disks.get;
  if (!guids || !disks || !IsOwnFile(tables.guids) || TLIBCFileGetKeys(tables.guids, nullptr, &pairs, "=") < 0 ||
      TLIBCSzHashEnumKey(pairs, &names) < 0 || !guids[disk.c_str()])
    return false;
  const auto mounts = ReadMounts();
  return std::any_of(disks.begin(), disks.end(), [&](const char *other) {
    if (disk == other || strcmp(guids[other], guids[disk.c_str()]) != 0) return false;
    return access(Format("/sys/class/block/%s", other).c_str(), F_OK) == 0 || !mounts ||
           std::any_of(mounts->begin(), mounts->end(),
                       [other](const Mount &mount) { return PartitionOnDisk(mount.source, other).has_value(); });
  });
}

int FreeNumber(const char *disk, int number, int portType) {
  return HasTwin(disk, *TablesOfPort(portType)) ? 0 : TEBOIModifyExternalUsedList(number, 1, portType);
}

// Whether something uses what isn't mounted here: swap space, an array, or a service with a mount table of its own.
static bool IsUsedOtherwise(const char *disk, const EXT_DISK_VOL_INFO &info) {
  if (info.count == 0) return !IsReleased(PartitionPath(disk, 0));
  const auto isMounted = [&info](int number) {
    return std::any_of(info.parts, info.parts + info.count,
                       [number](const EXT_PART_VOL_INFO &part) { return part.number < 1 || part.number == number; });
  };
  const auto partitions = Glob(Format("/sys/class/block/%s/%s*", disk, disk));
  if (!partitions) return true;
  for (const std::string &path : *partitions) {
    const std::string device = Format("/dev/%s", BaseName(path));
    const auto number = PartitionOnDisk(device, disk);
    if (number && !isMounted(*number) && !IsReleased(device)) return true;
  }
  return false;
}

// A disk that has to stay is as useful as it was: what has left already comes back.
static void PutBack(const char *disk, const EXT_DISK_VOL_INFO &info, bool isUsb) {
  const KeepRecord keep;
  for (int i = 0; i < info.count; i++)
    if (!info.parts[i].mounted && MountAgain(disk, info.parts[i], isUsb) == 0)
      TEBOServiceStartbyVolume(info.parts[i].path);
}

static bool IsCopySource(const char *disk) {
  return std::any_of(std::begin(kCopySources), std::end(kCopySources),
                     [disk](const char *key) { return OwnKeyValue(kApplying, key) == disk; });
}

// The button at the front knows it again. A copy that was ended isn't begun anew.
static void MakeCopySource(const char *disk) {
  const KeepRecord keep;
  USB_DEV_INFO info;
  if (TEBOUSBDevGetInfo(disk, &info) == 0) TLIBUSBCopyStartup(disk, &info);
}

int TLIBVolumeExternalUnmount(const char *disk, int removing) {
  const AsRoot root;
  if (INVALID(!disk)) return -1;
  const int portType = TEBODiskPortCheck(disk);
  if (!TablesOfPort(portType)) return FAIL(kErrBadParameter, "Not USB or eSATA device");
  const bool isUsb = IsUsbPort(portType), usbVolumeSupport = isUsb && TLIBCSupportGet("support_usb_volume");
  const bool announce = !(usbVolumeSupport && TLIBCFileExist("/var/.NormalShutdown"));
  constexpr int kSeconds = 300;
  std::optional<ChangeLock> lock;  // else one mounts again what the other has just let go
  if (removing && lock.emplace(PartitionPath(disk, 0), kSeconds).Code())
    return FAIL(lock->Code(), "Others unmount %s, errno=%m", disk);
  const bool wasCopySource = isUsb && removing && IsCopySource(disk);
  if (isUsb) TLIBUSBCopyDevRemove(disk);

  const auto info = std::make_unique<EXT_DISK_VOL_INFO>();
  if (TEBODiskDevPartsGetVolInfo(disk, info.get(), isUsb) < 0) return FAILED_BY("TEBODiskDevPartsGetVolInfo failed");
  if (removing && IsUsedOtherwise(disk, *info)) {  // judged before anything is stopped for a disk that has to stay
    TEBOLogSet1(1, 1, 0x12300003, info->name, "", "", "");
    if (wasCopySource) MakeCopySource(disk);
    return FAIL(kErrUnmount, "%s is in use", disk);
  }
  int inUse = 0;
  for (int i = info->count - 1; i >= 0; i--) {  // the last one may lie inside another
    EXT_PART_VOL_INFO &partition = info->parts[i];
    if (TLIBVolumeExternalPartUnmount(disk, &partition, removing, isUsb, announce, usbVolumeSupport) == 0) continue;
    FAILED_BY("Unmount %s disk %s partition %d failed.", isUsb ? "USB" : "ESATA", disk, partition.number);
    inUse++;
  }
  if (inUse > 0 && removing && announce) PutBack(disk, *info, isUsb);
  if (inUse > 0 && wasCopySource) MakeCopySource(disk);
  if (announce && info->count > 0) TLIBServiceTypeReload(SERVICE_TYPE_FILE_PROTOCOL);
  if (info->status == 2) TellOfBadEject(info->name);
  if (inUse > 0) return RECORD(kErrUnmount);  // and nobody else gets the number
  if (info->number > 0 && FreeNumber(disk, info->number, portType) < 0)
    return FAILED_BY("Modify external used list failed.");
  return 0;
}
