#include "common/common.h"

#include "raid/raid_internal.h"

namespace {

// 1 when the member still works, 0 when it doesn't or is gone, -1.
int IsWorking(const char *mdPath, const char *device) {
  RAID_DISK *list = nullptr;
  if (RAIDDiskListGet(mdPath, &list) < 0)
    return FAILED("Failed to get disk list for %s, errno=0X%X", mdPath, TLIBCErrGet());
  const RaidDisks disks(list);
  for (const RAID_DISK *disk = list; disk; disk = disk->next)
    if (strcmp(disk->path, device) == 0)
      return (disk->status & (RAID_DISK_IN_SYNC | RAID_DISK_REBUILDING | RAID_DISK_SPARE)) != 0;
  return 0;
}

int WaitUntilFaulty(const char *mdPath, const char *device) {
  for (int look = 0; look < 6; look++) {
    if (look > 0) sleep(1);
    const int isWorking = IsWorking(mdPath, device);
    if (isWorking <= 0) return isWorking;
  }
  return FAIL(kErrTimeout, "Failed to fault dev %s, errno=0X%X", device, TLIBCErrGet());
}

}  // namespace

int RAIDRemoveDisk(const char *mdPath, const char *device, int faultFirst) {
  if (!mdPath || !device) return FAIL(kErrBadParameter, "Bad parameters");
  const int number = RaidNumber(mdPath);
  if (number < 0) return -1;
  // A disk that was pulled out has no device node left for the tool; its member is reached by name.
  const std::string member = RaidAttribute(number, Format("dev-%s/state", BaseName(device)).c_str());
  if (faultFirst) {
    const int status = Run({"/sbin/mdadm", mdPath, "-f", device});
    if (status != 0 && !WriteInto(member, "faulty"))
      LOG(LOG_ERR, "Failed to remove '%s' from '%s', WEXITSTATUS(err) = %d, err = %d", device, mdPath, status, status);
    if (WaitUntilFaulty(mdPath, device) < 0) return -1;
  }
  if (WriteInto(member, "remove")) return 0;
  return RunMdadm({mdPath, "--remove", device});
}
