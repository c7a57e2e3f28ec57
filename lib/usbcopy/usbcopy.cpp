#include "common/common.h"

#include <signal.h>
#include <sys/statvfs.h>
#include <tebosdk/external.h>
#include <tebosdk/log.h>
#include <tebosdk/volume.h>

#include "base/change.h"
#include "common/processes.h"
#include "common/tmp_files.h"
#include "common/volumes/external_disks.h"
#include "usbcopy/usbcopy_internal.h"

namespace {

constexpr char kRunning[] = "/var/run/tebousbcopy.pid";

bool CanCopy() { return TLIBCSupportGet("usbcopy") || TLIBCSupportGet("sdcopy"); }

void Report(int event) { TEBOLogSet1(6, 3, event, "", "", "", ""); }

}  // namespace

std::optional<CopySizes> CompareForCopy(const char *source, const char *destination) {
  struct statvfs from, to;
  if (statvfs(source, &from) != 0 || statvfs(destination, &to) != 0) return std::nullopt;
  // What only root may fill is free, and holds nothing.
  return CopySizes{(from.f_blocks - from.f_bfree) * from.f_frsize, to.f_bavail * to.f_frsize};
}

bool IsAnyCopyReady() {
  for (int kind = COPY_FROM_USB; kind <= COPY_FROM_CARD; kind++) {
    char destination[492] = "";
    if (OwnKeyValue(kApplying, kCopies[kind - 1].device) &&
        USBCopyGetDestFolder(kind, destination, sizeof destination) == 0 && *destination)
      return true;
  }
  return false;
}

int USBCOPYChangeHwevdLight(int code) {
  return CanCopy() && (code == kCopyReady || code == kCopyNotReady) ? TLIBHwevdNotify(code) : -1;
}

int USBCOPYIsDeviceAtFrontPort(const USB_DEV_INFO *info) {
  if (!info) return FAIL(kErrBadParameter, "Bad parameter");
  return CanCopy() && (info->port == 98 || info->port == 99);
}

int USBCOPYIsCopyPerforming() {
  const AsRoot root;
  return TLIBCReadPidFile(kRunning) < 1 ? -1 : DaemonThatTakes(SIGUSR2, kRunning) > 0;
}

int USBCOPYCancelTask() {
  const AsRoot root;
  const pid_t copy = DaemonThatTakes(SIGUSR2, kRunning);
  return copy == 0 || kill(copy, SIGUSR2) == 0 || errno == ESRCH ? 0 : -1;
}

int TLIBUSBCopyStartup(const char *disk, USB_DEV_INFO *info) {
  const AsRoot root;
  if (!disk || !info) return FAIL(kErrBadParameter, "USBCopyStartup : Bad parameters");
  USB_DISK_VOL_INFO volume;
  if (TEBODiskUSBDevGetVolInfo(disk, &volume) < 0)
    return FAILED("TEBODiskUSBDevGetVolInfo after mounted %s failed. (0X%04X)", disk, TLIBCErrGet());
  const std::string_view type = volume.fsType;
  if ((type != "ntfs" && type != "vfat" && type != "ext4" && type != "ext3") || volume.total < 1 ||
      USBCOPYIsDeviceAtFrontPort(info) != 1)
    return -1;
  const int kind = TEBOUsbIsCardreader(disk) ? COPY_FROM_CARD : COPY_FROM_USB;
  {
    const ChangeLock lock(kApplying, 10);
    SetOwnKeyValue(kApplying, kCopies[kind - 1].device, disk);
    SetOwnKeyValue(kApplying, kCopies[kind - 1].path, volume.sharePath);
  }
  char name[492];
  if (USBCopyGetDestFolder(kind, name, sizeof name) < 0) return Report(0x12600001), -1;
  Owned<TEBOSHARE, TEBOShareFree> destination;
  if (!*name || TEBOShareGet(name, Out(destination)) < 0) return -1;
  const auto sizes = CompareForCopy(volume.path, destination->szPath);
  if (!sizes) return RECORD(kErrStat);
  if (sizes->data > sizes->room) return Report(0x1260001A), -1;
  USBCOPYChangeHwevdLight(kCopyReady);
  return 0;
}

int TLIBUSBCopyDevRemove(const char *disk) {
  const AsRoot root;
  if (INVALID(!disk)) return -1;
  for (const CopyKeys &copy : kCopies) {
    const ChangeLock lock(kApplying, 10);  // the next disk may be plugged in this moment
    if (OwnKeyValue(kApplying, copy.device) != disk) continue;
    if (OwnKeyValue(kApplying, disk) == "usbcopy") {
      LOG(LOG_WARNING, "Calling USBCOPYCancelTask()");
      USBCOPYCancelTask();
    }
    SetOwnKeyValue(kApplying, copy.device, "");
    SetOwnKeyValue(kApplying, copy.path, "");
  }
  if (!IsAnyCopyReady()) USBCOPYChangeHwevdLight(kCopyNotReady);
  return 0;
}
