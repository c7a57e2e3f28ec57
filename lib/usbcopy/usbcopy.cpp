#include "common/common.h"

#include <signal.h>
#include <sys/statvfs.h>
#include <tebosdk/external.h>
#include <tebosdk/log.h>
#include <tebosdk/usbcopy.h>
#include <tebosdk/volume.h>

#include "common/external_disks.h"
#include "common/tmp_files.h"

namespace {

// A disk and a memory card can each be the source of a copy of its own.
struct Copy {
  const char *support, *folder, *device, *path;  // keys
};
constexpr Copy kCopies[] = {{"usbcopy", "usbcopyfolder", "usbcopydev", "usbcopypath"},
                            {"sdcopy", "sdcopyfolder", "sdcopydev", "sdcopypath"}};
enum Light { kReady = 10, kNotReady = 12 };

void SetLight(Light light) {
  if (TLIBCSupportGet("usbcopy") || TLIBCSupportGet("sdcopy")) TLIBHwevdNotify(light);
}

std::optional<std::string> PathOfShare(const std::string &share) {
  const KeepRecord keep;
  char path[PATH_MAX] = "";
  const int length =
      TLIBCFileGetSectionValue("/usr/tebo/etc/smb.conf", share.c_str(), "path", path, static_cast<int>(sizeof path));
  return length > 0 ? std::optional<std::string>(path) : std::nullopt;
}

// The folder that a copy goes to: the chosen share, else "public"; nothing when there is neither.
std::optional<std::string> Destination(const Copy &copy) {
  const std::string share = KeyValue(kSettings, copy.folder).value_or("");
  if (!share.empty())
    if (auto path = PathOfShare(share)) return path;
  return PathOfShare("public");
}

bool Fits(const std::string &source, const std::string &destination) {
  struct statvfs from, to;
  if (statvfs(source.c_str(), &from) != 0 || statvfs(destination.c_str(), &to) != 0) return false;
  return (from.f_blocks - from.f_bavail) * from.f_frsize <= to.f_bavail * to.f_frsize;
}

bool IsAtFront(const USB_DEV_INFO &info) {
  return (TLIBCSupportGet("usbcopy") || TLIBCSupportGet("sdcopy")) && (info.port == 98 || info.port == 99);
}

}  // namespace

int USBCOPYCancelTask() {
  const int pid = TLIBCReadPidFile("/var/run/tebousbcopy.pid");
  return pid < 1 || kill(pid, SIGUSR2) == 0 || errno == ESRCH ? 0 : -1;
}

int TLIBUSBCopyStartup(const char *disk, USB_DEV_INFO *info) {
  if (!disk || !info) return FAIL(kErrBadParameter, "USBCopyStartup : Bad parameters");
  USB_DISK_VOL_INFO volume;
  if (TEBODiskUSBDevGetVolInfo(disk, &volume) < 0)
    return FAILED("TEBODiskUSBDevGetVolInfo after mounted %s failed. (0X%04X)", disk, TLIBCErrGet());
  const std::string_view type = volume.fsType;
  if ((type != "ntfs" && type != "vfat" && type != "ext4" && type != "ext3") || volume.total < 1 || !IsAtFront(*info))
    return -1;
  const Copy &copy = kCopies[TEBOUsbIsCardreader(disk)];
  SetOwnKeyValue(kApplying, copy.device, disk);
  SetOwnKeyValue(kApplying, copy.path, volume.sharePath);
  const auto destination = Destination(copy);
  if (!destination) return TEBOLogSet1(6, 3, 0x12600001, "", "", "", ""), -1;
  if (!Fits(volume.path, *destination)) return TEBOLogSet1(6, 3, 0x1260001A, "", "", "", ""), -1;
  return SetLight(kReady), 0;
}

int TLIBUSBCopyDevRemove(const char *disk) {
  if (!disk) return RECORD(kErrBadParameter);
  bool isReady = false;
  for (const Copy &copy : kCopies) {
    const std::string source = OwnKeyValue(kApplying, copy.device).value_or("");
    if (source != disk) {
      isReady = isReady || (!source.empty() && Destination(copy));
      continue;
    }
    if (OwnKeyValue(kApplying, disk) == "usbcopy") {
      LOG(LOG_WARNING, "Calling USBCOPYCancelTask()");
      USBCOPYCancelTask();
    }
    SetOwnKeyValue(kApplying, copy.device, "");
    SetOwnKeyValue(kApplying, copy.path, "");
  }
  if (!isReady) SetLight(kNotReady);
  return 0;
}
