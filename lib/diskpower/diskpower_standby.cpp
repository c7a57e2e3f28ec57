#include "common/common.h"

#include <linux/fs.h>
#include <linux/hdreg.h>
#include <sys/ioctl.h>
#include <tebosdk/smart.h>

#include "diskpower/diskpower_internal.h"

namespace {

constexpr int64_t kSettle = 10'000'000;  // until a disk has written what it was given, or is back after a reset

std::string DevicePath(const char *disk) { return Format("/dev/%s", disk); }

// Calls an operation for each disk; all of them, whatever fails.
template <class Operation>
int ForEachDisk(Operation operation, Place caller = Here()) {
  StringList disks;
  if (!ListOwnDisks(disks, caller)) return -1;
  int result = 0;
  for (const char *disk : disks)
    if (operation(DevicePath(disk).c_str()) != 0) result = -1;
  return result;
}

int AttributeNumber(const char *disk, const char *attribute) {
  const auto value = DiskAttribute(disk, attribute);
  return value ? atoi(value->substr(0, 3).c_str()) : RECORD(kErrRead);
}

}  // namespace

int TEBOIDiskFlushBuffer(const char *path) {
  const AsRoot root;
  if (!path) return FAIL(kErrBadParameter, "argument should not be NULL");
  const Fd disk(TEBOIDiskRawOpen(path));
  if (!disk) return -1;
  sync();
  if (fsync(disk.Get()) != 0 || ioctl(disk.Get(), BLKFLSBUF, 0) != 0)
    return FAIL(kErrIoctl, "ioctl(fd, BLKFLSBUF, NULL) fail");
  return 0;
}

int TEBOIDiskCheckPower(const char *path, uint8_t *state) {
  if (INVALID(!path || !state)) return -1;
  const Fd disk(TEBOIDiskRawOpen(path));
  return disk ? TEBOSmartctlCommandInterfaceGet(path)(disk.Get(), SMART_CMD_CHECK_POWER, state) : -1;
}

int TEBOIDiskSetDiskStandby(const char *path) {
  if (!path) return FAIL(kErrBadParameter, "argument should not be NULL");
  uint8_t state;
  if (TEBOIDiskCheckPower(path, &state) != 0) return -1;
  if (state == 0) return 0;
  const Fd disk(TEBOIDiskRawOpen(path));
  uint8_t data[512] = {};
  return disk ? TEBOSmartctlCommandInterfaceGet(path)(disk.Get(), SMART_CMD_STANDBY, data) : -1;
}

int TEBODiskSetStandby() {
  StringList disks, spinning;
  if (!ListOwnDisks(disks)) return -1;
  for (const char *disk : disks) {
    if (TEBODiskIsSpindown(disk) != 0) continue;
    spinning.Push(disk);
    if (TEBOIDiskFlushBuffer(DevicePath(disk).c_str()) < 0)
      LOG(LOG_ERR, "TEBOIDiskFlushBuffer(%s) fail, but still issue standby", disk);
  }
  sync();
  if (spinning.size() > 0) Pause(kSettle);
  int result = 0;
  for (const char *disk : spinning)
    if (TEBODiskIsSpindown(disk) == 0 && TEBOIDiskSetDiskStandby(DevicePath(disk).c_str()) != 0) result = -1;
  return result;
}

int TEBOIDiskEnterSleep(const char *path) {
  const AsRoot root;
  constexpr uint8_t kFlush = 0xE7, kSleep = 0xE6, kOldSleep = 0x99;
  const Fd disk(TEBOIDiskRawOpen(path));
  if (!disk) return -1;
  SendDriveCommand(disk, kFlush);
  return SendDriveCommand(disk, kSleep) || SendDriveCommand(disk, kOldSleep) ? 0 : RECORD(kErrIoctl);
}

int TEBOIDiskReset(const char *path) {
  const AsRoot root;
  const Fd disk(TEBOIDiskRawOpen(path));
  if (!disk) return -1;
  const bool reset = ioctl(disk.Get(), HDIO_DRIVE_RESET, 0) == 0;
  Pause(kSettle);
  return ioctl(disk.Get(), HDIO_SET_DMA, 1) == 0 && reset ? 0 : RECORD(kErrIoctl);
}

int TEBODiskSetSleepMode(int sleep) { return ForEachDisk(sleep ? TEBOIDiskEnterSleep : TEBOIDiskReset); }

int TEBOIDiskSetDiskStandbyTimer(const char *path, int value) {
  const AsRoot root;
  constexpr uint8_t kIdle = 0xE3;
  if (INVALID(!path || value < 1 || value > 240)) return -1;
  const Fd disk(TEBOIDiskRawOpen(path));
  if (!disk) return -1;
  uint8_t timer = static_cast<uint8_t>(value);
  if (TEBODiskIsMvSocDriver(path) == 1)
    return TEBOSmartctlCommandInterfaceGet(path)(disk.Get(), SMART_CMD_SET_STANDBY_TIMER, &timer);
  return SendDriveCommand(disk, kIdle, timer) ? 0 : RECORD(kErrIoctl);
}

int TEBODiskSetStandbySeconds(unsigned seconds) {
  if (INVALID(seconds < 1 || seconds > 1200)) return -1;
  const int value = static_cast<int>((seconds + 4) / 5);
  return ForEachDisk([value](const char *path) { return TEBOIDiskSetDiskStandbyTimer(path, value); });
}

int TEBODiskFlushBufferAll() { return ForEachDisk(TEBOIDiskFlushBuffer); }

int TEBODiskIsSpindown(const char *disk) {
  const AsRoot root;
  return INVALID(!disk) ? -1 : AttributeNumber(disk, "tebo_spindown");
}

int TEBODiskIsSupportDeepsleep(const char *disk) {
  const AsRoot root;
  if (!disk) return FAIL(kErrBadParameter, "Bad parameter");
  return AttributeNumber(disk, "tebo_deep_sleep_support");
}

int TEBODiskSpinupQueueSet() { return 0; }
