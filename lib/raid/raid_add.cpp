#include "common/common.h"

#include <tebosdk/disk.h>

#include "common/run_logged.h"
#include "raid/raid_internal.h"

// To a member that it knows, the tool copies only what has changed since that left: not what was written over elsewhere. A
// crashed array may need what such a member has, and another array one that is too small for this.
static int Forget(const RAID_INFO &info, const char *device) {
  if (info.status == RAID_CRASHED) return 0;
  uint64_t sectors;
  if (DiskSizeGet(device, &sectors) == 1 && sectors < (info.componentSize + DataOffset(info)) / 512)
    return FAIL(kErrNoSpace, "%s is too small", device);
  if (RAIDSBClean(device) < 0) return -1;
  WaitForDeviceManager();
  return 0;
}

int RAIDAdd(const char *mdPath, const char *device) {
  if (!mdPath || !device) return FAIL(kErrBadParameter, "Bad parameters");
  WaitForDeviceManager();  // it may have the device open, or be about to make it
  const RaidInfo info = ReadRaid(mdPath);
  if (!info) return FAILED("Failed to get RAID '%s' info. Can not add disk into it. ", mdPath);
  Arguments command = {"/sbin/mdadm", mdPath, "-a", device};
  if (info->level == RAID_LINEAR)
    command.insert(command.begin() + 1, "--grow");
  else if (!(info->level & (RAID_1 | RAID_5 | RAID_6 | RAID_10)))
    return FAIL(kErrFailure, "Bad raid level to add disk: %d", info->level);
  const AsRoot root;
  if (Forget(*info, device) < 0) return FAILED("Failed to add %s into %s", device, mdPath);
  const int status = RunLogged(command, "/tmp/raid_add.log");
  if (status == 0) return 0;
  return FAIL(kErrCommand, "Failed to '%s', WEXITSTATUS(err) = %d, ret = %d", CommandLine(command).c_str(), status,
              status);
}

int RAIDAddRobustCheck(const char *mdPath, const char *device) {
  if (!mdPath || !device) return FAIL(kErrBadParameter, "Bad parameters");
  RaidInfo info;
  const int result = RAIDInfoGet(mdPath, Out(info));
  if (result == 0) return FAIL(kErrNotFound, "Failed to get %s info, errno=[0x%X]", mdPath, TLIBCErrGet());
  if (result < 0) return FAIL(kErrQuery, "Failed to get %s info", mdPath);
  uint64_t sectors;
  const int hasSize = DiskSizeGet(device, &sectors);
  if (hasSize == 0) return FAIL(kErrNotFound, "Failed to get %s size, errno=[0x%X]", device, TLIBCErrGet());
  if (hasSize < 0) return FAIL(kErrQuery, "Failed to get %s size", device);
  if (sectors < (info->componentSize + 256) / 512) return RECORD(kErrNoSpace);
  return RAIDAdd(mdPath, device) == 0 ? 0 : FAIL(kErrQuery, "Failed to add %s into %s, errno=%m", device, mdPath);
}
