#include "common/common.h"

#include "common/spaces/disk_users.h"

#include <tebosdk/disk.h>
#include <tebosdk/partition.h>
#include <tebosdk/raid.h>
#include <tebosdk/space.h>

#include "base/deadline.h"
#include "common/kernel/mounts.h"
#include "common/run.h"
#include "common/volumes/mount_users.h"

namespace {

bool IsOwnSystem(const std::string &array) {
  return strcmp(BaseName(array), "md0") == 0 || strcmp(BaseName(array), "md1") == 0;
}

// Whether any device but the system's arrays, and those that are about to go, lies on the disk or on one of its partitions.
std::optional<bool> HasHolder(const char *disk, const char *kind, const std::vector<std::string> &leaving = {}) {
  const char *name = BaseName(disk);
  for (const std::string &folder : {Format("/sys/block/%s", name), Format("/sys/block/%s/%s*", name, name)}) {
    const auto holders = Glob(folder + "/holders/" + kind);
    if (!holders) return std::nullopt;
    for (const std::string &holder : *holders)
      if (!IsOwnSystem(holder) && std::count(leaving.begin(), leaving.end(), Format("/dev/%s", BaseName(holder))) == 0)
        return true;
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

// Whether anything but these uses the disk or one of its partitions, also what is in no list of mounts, such as swap space.
bool HasUser(const char *disk, const std::vector<std::string> &leaving = {}) {
  const char *name = BaseName(disk);
  const auto partitions = Glob(Format("/sys/block/%s/%s*", name, name));
  if (!partitions || HasHolder(disk, "*", leaving).value_or(true)) return true;
  return std::any_of(partitions->begin(), partitions->end(), [](const std::string &partition) {
    const auto own = Glob(partition + "/holders/*");
    return !own || (own->empty() && RefuseInUse(Format("/dev/%s", BaseName(partition)).c_str()) < 0);
  });
}

// The arrays of another appliance's system, which has come with the disk, such as "/dev/md127"; none when anybody uses one, or
// anything else on the disk.
std::vector<std::string> FindOldSystem(const char *disk) {
  std::vector<std::string> arrays;
  for (const char *partition : {"1", "2"})
    for (const std::string &holder : Glob(Format("/sys/class/block/%s%s/holders/md*", BaseName(disk), partition))
                                         .value_or(std::vector<std::string>()))
      if (!IsOwnSystem(holder)) arrays.push_back(Format("/dev/%s", BaseName(holder)));
  StringList alone;
  const bool isOld = !arrays.empty() && BlTEBOCheckPartitionLayout(disk, TLIBCSupportRAID(), nullptr) &&
                     alone.Push(disk) && TEBOSpaceDiskIsInUse(alone.get) == 0 &&
                     std::all_of(arrays.begin(), arrays.end(),
                                 [](const std::string &array) { return RefuseInUse(array.c_str()) == 0; }) &&
                     !HasUser(disk, arrays);
  return isOld ? arrays : std::vector<std::string>();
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
    const auto isHeld = HasHolder(disk, "*", FindOldSystem(disk));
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
  constexpr char kTypes[] = "linux_raid_member,ddf_raid_member,isw_raid_member,LVM2_member";  // all that come back
  const AsRoot root;
  for (const std::string &array : FindOldSystem(disk)) RAIDStop(array.c_str());
  if (HasUser(disk)) return 0;
  for (const char *partition : {"1", "2", ""}) {  // the disk is last: what is written there has the others looked at
    const std::string device = disk + std::string(partition);
    if (!Open(device.c_str(), O_RDONLY | O_EXCL) && (errno == EBUSY || errno == ENOENT)) continue;
    if (Run({"/sbin/wipefs", "-q", "-a", "-t", kTypes, device}) != 0)
      return FAIL(kErrCommand, "%s is still in an array", device.c_str());
  }
  return 0;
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
