#include "common/common.h"

#include "raid/raid_internal.h"

// The stripes that were at work when an array was stopped during a reshape. The tool passes over another array's.
static std::string LatestBackup(const char *mdPath) {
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

int RAIDAssembleByInfo(const RAID_INFO *info) {
  const AsRoot root;
  if (!info) return FAIL(kErrBadParameter, "Bad parameters");
  StringList devices;
  for (const RAID_DISK *disk = info->disks; disk; disk = disk->next) {
    if (!TLIBCFileExist(disk->path)) continue;  // the tool refuses all when one was pulled out
    if (!devices.Push(disk->path)) return FAILED("Failed to allocate, errno=0x%X", TLIBCErrGet());
  }
  const RAID_ASSEMBLE_INFO request = {info->path, *info->uuid ? info->uuid : nullptr, 0, devices.get};
  if (RAIDAssemble(&request) < 0) LOG(LOG_ERR, "Failed to assemble %s", info->path);
  return 0;
}
