#include "common/common.h"

#include "raid/raid_internal.h"

namespace {

int Fill(int fd, RAID_INFO &info) {
  mdu_array_info_t array;
  if (RAIDIoctlInfo(fd, &array) < 0) return -1;
  info.majorVersion = array.major_version;
  info.minorVersion = array.minor_version;
  info.level = RaidLevelCode(array.level);
  if (!info.level) LOG(LOG_DEBUG, "Not supported RAID level: %d", array.level);
  info.raidDisks = array.raid_disks;
  info.activeDisks = array.active_disks;
  info.spareDisks = array.spare_disks;
  if (RAIDIoctlSize(fd, &info.size) < 0) return -1;
  if (info.level != RAID_0 && info.level != RAID_LINEAR) {
    // The driver's field is too short for large members.
    const bool isCut = array.major_version != 0 && (info.size > 0xFFFFFFFE || array.size <= 0);
    const uint64_t kibibytes = isCut ? get_component_size(fd) / 2 : static_cast<uint32_t>(array.size);
    info.componentSize = kibibytes * 1024;
  }
  if (RAIDDiskListGet(info.path, &info.disks) < 0 || RAIDRebuildStatusGet(fd, &info.rebuild) < 0) return -1;
  if (IsRaidBroken(info.number)) {
    info.status = RAID_CRASHED;
    return 0;
  }
  return array.level == 10 ? RAIDIoctlStatus(fd, &info.status) : RAIDStatusDecide(&array, info.disks, &info.status);
}

}  // namespace

int RaidNumber(const char *mdPath) {
  const std::string_view path = mdPath ? mdPath : "";
  const auto number = path.starts_with("/dev/md") ? ParseNumber(path.substr(strlen("/dev/md"))) : std::nullopt;
  return number && *number >= 0 ? *number : RECORD(kErrTooSmall);
}

bool IsRaidBroken(int number) { return ReadFirstLine(RaidAttribute(number, "array_state")).value_or("") == "broken"; }

std::string RaidAttribute(int number, const char *name) { return Format("/sys/block/md%d/md/%s", number, name); }

int RAIDInfoGet(const char *mdPath, RAID_INFO **info) {
  if (INVALID(!mdPath || !info)) return -1;
  const int number = RaidNumber(mdPath);
  if (number < 0) return LOG(LOG_DEBUG, "invalide path %s, errno=%m", mdPath), -1;
  RaidInfo read(RAIDInfoAlloc());
  if (!read) return -1;
  read->number = number;
  CopyText(read->path, sizeof read->path, mdPath);
  const Fd array = Open(mdPath, O_RDONLY);
  if (!array && (errno == ENOENT || errno == ENODEV || errno == ENXIO)) return 0;
  if (!array) return DEBUG_FAIL(kErrOpen, "Failed to open %s, errno=%m", mdPath);
  if (Fill(array.Get(), *read) < 0) {
    if (TLIBCErrGet() == kErrNotFound) return 0;
    return LOG(LOG_DEBUG, "Failed to read /dev/md%d, errno=0X%X", number, TLIBCErrGet()), -1;
  }
  *info = read.release();
  return 1;
}

RaidInfo ReadRaid(const char *mdPath) {
  RAID_INFO *info = nullptr;
  return RaidInfo(RAIDInfoGet(mdPath, &info) == 1 ? info : nullptr);
}
