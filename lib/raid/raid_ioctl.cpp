/*
 * Asks the md driver about an open array, by ioctl where it knows the request and otherwise from
 * sysfs and mdstat. The status and the sync progress each try the appliance's own request first:
 * ENOTTY or EINVAL leads to the fallback, another error goes to Fail. Attribute and Number
 * identify the array by the device number behind the descriptor, so no path is needed.
 */
#include "common/common.h"

#include <linux/fs.h>
#include <sys/ioctl.h>
#include <sys/sysmacros.h>

#include "common/kernel/mdstat.h"
#include "raid/raid_internal.h"

namespace {

// _IOR builds the size of this struct into the request number, so a field more or less would make
// it a different request.
struct SyncStatus {
  uint64_t active, done, total;
};

// Requests of the appliance's own md driver. Other drivers refuse them and tell the same in their attributes.
#define MD_ARRAY_STATE _IOR(MD_MAJOR, 0x61, int)
#define MD_SYNC_STATUS _IOR(MD_MAJOR, 0x60, SyncStatus)

int Fail(const char *what) {
  if (errno == ENODEV) return RECORD(kErrNotFound);  // not running
  if (errno == EINTR) return RECORD(kErrInterrupted);
  return FAIL(kErrStep, "Failed to ioctl for %s status, errno=%m", what);
}

// The attributes of an open array.
std::string Attribute(int fd, const char *name) {
  struct stat node;
  if (fstat(fd, &node) != 0) return {};
  return Format("/sys/dev/block/%u:%u/md/%s", major(node.st_rdev), minor(node.st_rdev), name);
}

int Number(int fd) {
  struct stat node;
  return fstat(fd, &node) == 0 ? static_cast<int>(minor(node.st_rdev)) : -1;
}

SyncStatus ReadSyncStatus(int fd) {
  const auto completed = ReadFirstLine(Attribute(fd, "sync_completed"));  // absent where there is nothing to sync
  if (!completed || *completed == "none") return {};
  const std::string name = Format("md%d", Number(fd));
  for (const MdStat &array : ReadMdStat().value_or(std::vector<MdStat>()))
    if (array.name == name && !array.action.empty() && !array.waits) return {1, array.done, array.total};
  // get_component_size counts sectors of 512 bytes, so half of it is KiB: 2048 sectors give a
  // total of 1024. With nothing done, RAIDRebuildStatusGet reports this as state 2.
  return {1, 0, get_component_size(fd) / 2};  // it waits for its turn
}

}  // namespace

int RAIDIoctlInfo(int fd, mdu_array_info_t *array) {
  const AsRoot root;
  if (INVALID(fd < 0 || !array)) return -1;
  return ioctl(fd, GET_ARRAY_INFO, array) < 0 ? Fail("raid") : 0;
}

int RAIDIoctlSize(int fd, uint64_t *bytes) {
  const AsRoot root;
  if (INVALID(fd < 0 || !bytes)) return -1;
  return ioctl(fd, BLKGETSIZE64, bytes) < 0 ? Fail("raid") : 0;
}

int RAIDIoctlStatus(int fd, int *status) {
  const AsRoot root;
  if (INVALID(fd < 0 || !status)) return -1;
  int state;
  if (ioctl(fd, MD_ARRAY_STATE, &state) == 0) {
    constexpr int kStatus[] = {RAID_NORMAL, RAID_DEGRADED, RAID_CRASHED};
    // Keeps the index within the table of three.
    if (state < 0 || state > 2) return FAIL(kErrStep, "unknown raid status, status=%d", state);
    *status = kStatus[state];
    return 0;
  }
  if (errno != ENOTTY && errno != EINVAL) return Fail("raid");
  mdu_array_info_t array;
  if (RAIDIoctlInfo(fd, &array) < 0) return -1;
  RaidDisks disks;
  // RAIDDiskListGet wants a path, so one is made from the minor number: 2 gives "/dev/md2".
  if (RAIDDiskListGet(Format("/dev/md%d", array.md_minor).c_str(), Out(disks)) < 0) return -1;
  return RaidStatusByCopies(array, disks.get(), status);
}

int RAIDRebuildStatusGet(int fd, RAID_REBUILD *rebuild) {
  const AsRoot root;
  if (INVALID(fd < 0 || !rebuild)) return -1;
  SyncStatus sync = {};
  // The state becomes 0 when nothing syncs, 1 when some of it is done and 2 when it is active with
  // nothing done yet.
  if (ioctl(fd, MD_SYNC_STATUS, &sync) < 0) {
    if (errno != ENOTTY && errno != EINVAL) return Fail("sync");
    sync = ReadSyncStatus(fd);
  }
  *rebuild = sync.active ? RAID_REBUILD{sync.done ? 1 : 2, sync.done, sync.total} : RAID_REBUILD{};
  return 0;
}

uint64_t get_component_size(int fd) {
  const AsRoot root;
  // The attribute is in KiB and the result in sectors: "1024" gives 2048. One that can't be read
  // or parsed gives 0.
  const auto kibibytes = ParseNumber<uint64_t>(ReadFirstLine(Attribute(fd, "component_size")).value_or(""));
  return kibibytes.value_or(0) * 2;
}
