#include "common/common.h"

#include "base/change.h"
#include "base/deadline.h"
#include "raid/raid_internal.h"

namespace {

constexpr int kWorking = RAID_DISK_IN_SYNC | RAID_DISK_REBUILDING | RAID_DISK_SPARE;

RAID_DISK *Find(const RaidDisks &disks, const char *device) {
  RAID_DISK *disk = disks.get();
  while (disk && strcmp(disk->path, device) != 0) disk = disk->next;
  return disk;
}

int ReadMembers(const char *mdPath, RaidDisks &disks) {
  if (RAIDDiskListGet(mdPath, Out(disks)) == 0) return 0;
  return FAILED("Failed to get disk list for %s, errno=0X%X", mdPath, TLIBCErrGet());
}

// Whether an array lives on without a member.
int CheckDispensable(const char *mdPath, const char *device) {
  RaidDisks disks;
  mdu_array_info_t array;
  int status;
  const Fd md = Open(mdPath, O_RDONLY);
  if (!md) return FAIL(kErrOpen, "Failed to open %s, errno=%m", mdPath);
  if (RAIDIoctlInfo(md.Get(), &array) < 0 || ReadMembers(mdPath, disks) < 0) return -1;
  RAID_DISK *member = Find(disks, device);
  if (!member || member->status != RAID_DISK_IN_SYNC || member->slot < 0) return 0;
  member->status = RAID_DISK_FAULTY;
  if (RaidStatusByCopies(array, disks.get(), &status) < 0) return -1;
  if (status != RAID_CRASHED) return 0;
  return FAIL(kErrFailure, "%s can't do without %s", mdPath, device);
}

int WaitUntilFaulty(const char *mdPath, const char *device) {
  for (int look = 0; look < 6; look++) {
    if (look > 0) Pause(1'000'000);
    RaidDisks disks;
    if (ReadMembers(mdPath, disks) < 0) return -1;
    const RAID_DISK *member = Find(disks, device);
    if (!member || !(member->status & kWorking)) return 0;
  }
  return FAIL(kErrTimeout, "Failed to fault dev %s, errno=0X%X", device, TLIBCErrGet());
}

// The driver lets go of a faulty member when the last request to it has ended. Of one that has just been removed, its
// files stay for a moment: then there is no such device.
bool Remove(const std::string &member) {
  for (Deadline end(30); !WriteInto(member, "remove");) {
    if (errno == ENODEV) return true;
    if (errno != EBUSY || !end.Sleep()) return false;
  }
  return true;
}

}  // namespace

int RAIDRemoveDisk(const char *mdPath, const char *device, int faultFirst) {
  if (!mdPath || !device) return FAIL(kErrBadParameter, "Bad parameters");
  const int number = RaidNumber(mdPath);
  if (number < 0) return -1;
  const AsRoot root;
  // A disk that was pulled out has no device node left for the tool; its member is reached by name.
  const std::string member = RaidAttribute(number, Format("dev-%s/state", BaseName(device)).c_str());
  const bool wasMember = access(member.c_str(), F_OK) == 0;
  if (faultFirst) {
    // Two at once would each find the other's disk still there.
    const ChangeLock lock(mdPath, kRaidLockSeconds);
    if (lock.Code()) return FAIL(lock.Code(), "Others change %s", mdPath);
    if (CheckDispensable(mdPath, device) < 0) return -1;
    const int status = Run({"/sbin/mdadm", mdPath, "-f", device});
    if (status != 0 && !WriteInto(member, "faulty"))
      LOG(LOG_ERR, "Failed to remove '%s' from '%s', WEXITSTATUS(err) = %d, err = %d", device, mdPath, status, status);
    if (WaitUntilFaulty(mdPath, device) < 0) return -1;
  }
  if (Remove(member)) return 0;
  // The device manager, too, removes the members of a disk that was pulled out: maybe before this call.
  const auto isThere = [](const std::string &path) { return access(path.c_str(), F_OK) == 0; };
  if (!isThere(member) && (wasMember || (!isThere(device) && isThere(RaidAttribute(number, "array_state"))))) return 0;
  return RunMdadm({mdPath, "--remove", device});
}
