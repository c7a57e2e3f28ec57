#include "common/common.h"

#include <tebosdk/ebox.h>
#include <tebosdk/smart.h>

#include "common/kernel/scsi.h"
#include "diskpower/diskpower_internal.h"

namespace {

// The processor's own SATA driver has the setting in SCSI's caching page, with the bits where it puts them.
struct CachingPage {
  uint8_t header[4], page[20];
  static constexpr uint8_t kWriteCache = 4;

  bool IsOn() const { return page[2] & kWriteCache; }
  bool Read(const Fd &disk) {
    constexpr uint8_t kModeSense[6] = {0x1A, 0, 0x08, 0, 0, 0};
    ScsiSense sense;
    return SendScsiCommand(disk.Get(), kModeSense, sizeof kModeSense, this, sizeof *this, &sense);
  }
  bool Write(const Fd &disk) {
    constexpr uint8_t kModeSelect[6] = {0x15, 0x10, 0, 0, 0x24, 0};
    ScsiSense sense;
    memset(header, 0, sizeof header);
    return SendScsiCommand(disk.Get(), kModeSelect, sizeof kModeSelect, this, sizeof *this, &sense, true);
  }
};

bool ListCachingDisks(StringList &disks, Place caller = Here()) {
  return ListOwnDisks(disks, caller) && (!SupportEBox() || TEBODiskPortEnum(EUNIT_DEVICE, &disks.get) == 0);
}

}  // namespace

int TEBODiskWriteCacheGet(const char *path) {
  const AsRoot root;
  const Fd disk(TEBOIDiskRawOpen(path));
  if (!disk) return 0;
  if (TEBODiskIsMvSocDriver(path) == 1) {
    CachingPage caching;
    return caching.Read(disk) && caching.IsOn();
  }
  uint8_t identity[512];
  if (ata_command_interface(disk.Get(), SMART_CMD_IDENTIFY, identity) != 0)
    return FAILED("%s HDIO_DRIVE_CMD(identify) failed", path), 0;
  constexpr int kEnabled = 85 * 2, kWriteCache = 0x20;
  return (identity[kEnabled] & kWriteCache) != 0;
}

int TEBODiskWriteCacheSet(const char *path, int on) {
  const AsRoot root;
  constexpr uint8_t kSetFeatures = 0xEF, kOn = 0x02, kOff = 0x82;
  const Fd disk(TEBOIDiskRawOpen(path));
  if (!disk) return -1;
  if (TEBODiskIsMvSocDriver(path) != 1)
    return SendDriveCommand(disk, kSetFeatures, 0, on ? kOn : kOff) ? 0 : RECORD(kErrIoctl);
  CachingPage caching;
  if (!caching.Read(disk)) return FAIL(kErrIoctl, "Failed to get write cache setting.");
  if (caching.IsOn() == static_cast<bool>(on)) return 0;
  caching.page[2] ^= CachingPage::kWriteCache;
  return caching.Write(disk) ? 0 : FAIL(kErrIoctl, "Failed to set write cache setting.");
}

int TEBODCacheIsWriteEnabled() {
  StringList disks;
  if (!ListCachingDisks(disks)) return 0;
  return std::all_of(disks.begin(), disks.end(),
                     [](const char *disk) { return TEBODiskWriteCacheGet(Format("/dev/%s", disk).c_str()) == 1; });
}

int TEBODCacheEnableWrite(int on) {
  StringList disks;
  if (!ListCachingDisks(disks)) return -1;
  int result = 0;
  for (const char *disk : disks)
    if (TEBODiskWriteCacheSet(Format("/dev/%s", disk).c_str(), on) != 0) result = -1;
  if (result == 0 && TEBODiskGetFileWCSetting() != !!on) TEBODiskSetFileWCSetting(on);
  return result;
}
