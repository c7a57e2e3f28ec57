#include "common/common.h"

#include "common/spaces/disk_users.h"

#include <tebosdk/disk.h>

#include "base/deadline.h"
#include "common/kernel/mounts.h"
#include "common/run.h"
#include "common/volumes/mount_users.h"

namespace {

// Whether any device but the system's arrays lies on the disk or on one of its partitions.
std::optional<bool> HasHolder(const char *disk, const char *kind) {
  const char *name = BaseName(disk);
  for (const std::string &folder : {Format("/sys/block/%s", name), Format("/sys/block/%s/%s*", name, name)}) {
    const auto holders = Glob(folder + "/holders/" + kind);
    if (!holders) return std::nullopt;
    for (const std::string &holder : *holders)
      if (strcmp(BaseName(holder), "md0") != 0 && strcmp(BaseName(holder), "md1") != 0) return true;
  }
  return false;
}

bool IsMounted(const std::string &disk, const std::vector<Mount> &mounts) {
  return std::any_of(mounts.begin(), mounts.end(), [&disk](const Mount &mount) {
    char whole[128];
    if (!mount.source.starts_with("/dev/sd")) return false;
    const int partition = TEBODiskPartitionNumGet(mount.source.c_str(), whole, sizeof whole);
    const bool isSystem = !TLIBCSupportRAID() && (partition == 1 || partition == 2);  // else it is on arrays
    return disk == whole && !isSystem;
  });
}

}  // namespace

std::optional<bool> HasDataRaid(const char *disk) { return HasHolder(disk, "md*"); }

int RefuseDisksWithData(PTLIBSZLIST disks) {
  for (int i = 0; i < disks->count; i++) {
    const auto isUsed = HasDataRaid(disks->items[i]);
    if (!isUsed) return -1;
    if (*isUsed) return FAIL(kErrDiskInSpace, "%s is in use", disks->items[i]);
  }
  return 0;
}

int RefuseDisksInUse(PTLIBSZLIST disks, int containers) {
  const auto mounts = ReadMounts();
  if (!mounts) return -1;
  for (int i = 0; i < disks->count; i++) {
    const char *disk = disks->items[i];
    int container;  // disks outside of these, and arrays, aren't for spaces
    if (!TLIBCFileExist(Format("/sys/block/%s", BaseName(disk)).c_str()) || DiskContainerGet(disk, &container) < 0 ||
        !(container & containers))
      return FAIL(kErrBadParameter, "%s is no disk for a space", disk);
    const auto isHeld = HasHolder(disk, "*");
    if (!isHeld) return -1;
    if (*isHeld || IsMounted(disk, *mounts)) return FAIL(kErrDiskInSpace, "%s is in use", disk);
  }
  return 0;
}

int RefuseInUse(const char *device, Place caller) {
  const AsRoot root;
  for (int attempt = 0;; attempt++, Pause(100'000)) {
    if (Open(device, O_RDONLY | O_EXCL) || errno != EBUSY) return 0;
    if (attempt == 20) return FAIL_AT(caller, kErrDevice, "%s is in use", device);
  }
}

int LeaveOldArray(const char *disk) {
  constexpr char kTypes[] = "linux_raid_member,ddf_raid_member,isw_raid_member";  // all that come back
  const AsRoot root;
  if (!Open(disk, O_RDONLY | O_EXCL) && errno == EBUSY) return 0;
  if (Run({"/sbin/wipefs", "-q", "-a", "-t", kTypes, disk}) == 0) return 0;
  return FAIL(kErrCommand, "%s is still in an array", disk);
}

int DiskClaims::Add(PTLIBSZLIST disks) {
  const AsRoot root;
  for (int i = 0; disks && i < disks->count; i++) {
    const char *disk = disks->items[i];
    const auto &lock = locks_.emplace_back(std::make_unique<ChangeLock>(disk, 0));
    if (lock->Code()) return FAIL(kErrDiskInSpace, "Others are at work on %s, errno=%m", disk);
    if (TLIBDiskIsSecureErasing(disk)) return FAIL(kErrDiskInSpace, "%s is being erased", disk);
  }
  return 0;
}

// The kernel answers for the partitions, too, but knows nothing of processes that write without a file system.
DeviceHold::DeviceHold(const std::string &device) : device_(Open(device.c_str(), O_RDONLY | O_EXCL)) {
  isFree = device_ || errno == ENOENT || errno == ENXIO || errno == ENODEV || errno == ENOMEDIUM;
  const std::string name = BaseName(device);
  for (const std::string &part :
       Glob(Format("/sys/class/block/%s/%s*", name.c_str(), name.c_str())).value_or(std::vector<std::string>()))
    isFree = isFree && !HasWriters(Format("/dev/%s", BaseName(part)));
  isFree = isFree && !HasWriters(device);
}

bool IsReleased(const std::string &device) {
  for (const Deadline end(2); !DeviceHold(device).isFree; Pause(100'000))
    if (end.IsOver()) return false;
  return true;
}
