#include "common/common.h"

#include <tebosdk/disk.h>

#include "base/deadline.h"
#include "common/spaces/identity.h"
#include "raid/raid_internal.h"

// The stripes that were at work when an array was stopped during a reshape. The tool passes over another array's.
std::string LatestBackup(const char *mdPath) {
  const int number = RaidNumber(mdPath);
  const auto files = number < 0 ? std::nullopt : Glob(Format("%s/md%d_*", kReshapeBackups, number));
  return files && !files->empty() ? files->back() : "";
}

int RAIDAssemble(const RAID_ASSEMBLE_INFO *request) {
  if (!request || !request->path || !request->devices || request->devices->count == 0)
    return FAIL(kErrBadParameter, "Bad parameters");
  Arguments command = {"/sbin/mdadm", request->path, "-A"};
  if (request->force) command.emplace_back("-f");
  if (request->uuid) command.insert(command.end(), {"-u", request->uuid});
  if (const std::string backup = LatestBackup(request->path); !backup.empty())
    command.push_back("--backup-file=" + backup);
  command.emplace_back("--run");
  for (int i = 0; i < request->devices->count; i++) command.emplace_back(request->devices->items[i]);
  LOG(LOG_DEBUG, "Do cmd: '%s'", CommandLine(command).c_str());
  const AsRoot root;
  return Run(command) < 0 ? -1 : 0;
}

// "clear" where there is no array, "inactive" where it has members and does not run; else what it does.
static std::string ArrayState(int number) {
  return std::string(Trim(ReadFile(RaidAttribute(number, "array_state")).value_or("clear")));
}

// Whether a member can be had, or is gone with its disk. When an array stops, the device manager looks at its members, and
// reads partition tables again: for a moment they are busy, or their partitions not there.
static bool IsSettled(const char *member) {
  if (Open(member, O_RDONLY | O_EXCL | O_NONBLOCK)) return true;
  char disk[PATH_MAX];
  return errno != EBUSY && (errno != ENOENT || DiskPartitionNumRemove(member, disk, sizeof disk) < 0 ||
                            strcmp(disk, member) == 0 || access(disk, F_OK) != 0);
}

int RAIDAssembleByInfo(const RAID_INFO *info) {
  const AsRoot root;
  if (!info) return FAIL(kErrBadParameter, "Bad parameters");
  const int number = RaidNumber(info->path);
  if (number < 0 || RefuseOtherRaid(*info) < 0) return -1;
  std::string state = ArrayState(number);
  for (int left = 3; state == "clear" || state == "inactive"; left--, state = ArrayState(number)) {
    if (left == 0) return FAIL(kErrCommand, "Failed to assemble %s", info->path);
    if (state == "inactive") RAIDStop(info->path);  // a try that failed holds the members
    StringList devices;
    Deadline end(10);
    for (const RAID_DISK *disk = info->disks; disk; disk = disk->next) {
      while (!IsSettled(disk->path) && end.Sleep()) continue;
      if (!TLIBCFileExist(disk->path)) continue;  // the tool refuses all when one was pulled out
      if (!devices.Push(disk->path)) return FAILED("Failed to allocate, errno=0x%X", TLIBCErrGet());
    }
    const RAID_ASSEMBLE_INFO request = {info->path, *info->uuid ? info->uuid : nullptr, 0, devices.get};
    if (RAIDAssemble(&request) < 0) LOG(LOG_ERR, "Failed to assemble %s", info->path);
  }
  return 0;
}
