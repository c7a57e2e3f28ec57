/*
 * Reads one array into a RAID_INFO. RAIDInfoGet opens the device, takes the driver's own record
 * and has Fill add the size, the members, the rebuild and the status. It returns 1 with a record
 * that the caller must free, 0 when the array does not run, and -1 on failure. The caller's
 * pointer is set only once the record is complete.
 */
#include "common/common.h"

#include "common/numbers.h"
#include "raid/raid_internal.h"

// An array may vanish while it is read: these failures stay out of the log that people read.
#define DEBUG_FAILED(...) (LOG(LOG_DEBUG, __VA_ARGS__), Failure())

namespace {

int Fill(int fd, const mdu_array_info_t &array, RAID_INFO &info) {
  info.majorVersion = array.major_version;
  info.minorVersion = array.minor_version;
  info.level = RaidLevelCode(array.level);
  if (!info.level) LOG(LOG_DEBUG, "Not supported RAID level: %d", array.level);
  info.raidDisks = array.raid_disks;
  info.activeDisks = array.active_disks;
  info.spareDisks = array.spare_disks;
  if (RAIDIoctlSize(fd, &info.size) < 0)
    return DEBUG_FAILED("Failed to ioctl for raid size, errno=0X%X", TLIBCErrGet());
  // The driver's record has a field for it, which is too short for large members.
  if (info.level != RAID_0 && info.level != RAID_LINEAR) info.componentSize = get_component_size(fd) * 512;
  // The members have to be read before the status, which RaidStatusByCopies works out from them.
  if (RAIDDiskListGet(info.path, &info.disks) < 0 || RAIDRebuildStatusGet(fd, &info.rebuild) < 0)
    return DEBUG_FAILED("Failed to get disk list for /dev/md%d, errno=0X%X", info.number, TLIBCErrGet());
  // RAID 10 asks the driver through RAIDIoctlStatus, which has its own fallback; the other levels
  // are judged from what was just read.
  if ((array.level == 10 ? RAIDIoctlStatus(fd, &info.status) : RaidStatusByCopies(array, info.disks, &info.status)) < 0)
    return DEBUG_FAILED("Failed to decide raid status for /dev/md%d, errno=0X%X", info.number, TLIBCErrGet());
  return 0;
}

}  // namespace

int RaidNumber(const char *mdPath, Place caller) {
  const auto number = NumberAfter("/dev/md", mdPath ? mdPath : "");
  if (!number) TLIBCErrSetEx(kErrTooSmall, caller.file, caller.line);
  return number.value_or(-1);
}

// An attribute that can't be read counts as not broken.
bool IsRaidBroken(int number) { return ReadFirstLine(RaidAttribute(number, "array_state")).value_or("") == "broken"; }

int RAIDInfoGet(const char *mdPath, RAID_INFO **info) {
  if (INVALID(!mdPath || !info)) return -1;
  const int number = RaidNumber(mdPath);
  if (number < 0) return DEBUG_FAILED("invalide path %s, errno=%m", mdPath);
  RaidInfo read(RAIDInfoAlloc());
  if (!read) return -1;
  read->number = number;
  CopyText(read->path, sizeof read->path, mdPath);
  const AsRoot root;
  const Fd array = Open(mdPath, O_RDONLY);
  if (!array && (errno == ENOENT || errno == ENODEV || errno == ENXIO)) return 0;
  if (!array) return RECORD(kErrOpen), DEBUG_FAILED("Failed to open %s, errno=%m", mdPath);
  mdu_array_info_t driver;
  if (RAIDIoctlInfo(array.Get(), &driver) < 0) {
    if (TLIBCErrGet() == kErrNotFound) return 0;
    return DEBUG_FAILED("Failed to ioctl for raid status, errno=0X%X", TLIBCErrGet());
  }
  // The array may stop after the first request was answered: a kErrNotFound from Fill then gives
  // 0, just as it does above.
  if (Fill(array.Get(), driver, *read) < 0) return TLIBCErrGet() == kErrNotFound ? 0 : -1;
  *info = read.release();
  return 1;
}

RaidInfo ReadRaid(const char *mdPath, Place caller) {
  RaidInfo info;
  // For RAIDInfoGet an array that does not run is no failure, but here the result is merely empty,
  // so the reason is recorded for the caller.
  if (RAIDInfoGet(mdPath, Out(info)) == 0) TLIBCErrSetEx(kErrNotFound, caller.file, caller.line);
  return info;
}
