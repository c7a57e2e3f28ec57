#include "common/common.h"

#include "base/change.h"
#include "common/local_time.h"
#include "common/spaces/bad_stripes.h"
#include "raid/raid_internal.h"

// The last one by its name, also when the clock was ahead before.
static std::string BackupFile(const RAID_INFO &raid) {
  char time_text[32];
  const tm now = LocalTime(time(nullptr));
  strftime(time_text, sizeof time_text, "%Y%m%d_%H%M%S", &now);
  mkdir("/etc/raid", 0755);
  mkdir(kReshapeBackups, 0755);
  const std::string file = Format("%s/md%d_%s", kReshapeBackups, raid.number, time_text),
                    last = LatestBackup(raid.path);
  return file > last ? file : last + "_";
}

int RAIDDevCountChange(const char *mdPath, int added) {
  if (!mdPath || added <= 0) return FAIL(kErrBadParameter, "Bad parameters: diskCount=%d ", added);
  const AsRoot root;
  const ChangeLock lock(mdPath, kRaidLockSeconds);  // two at once would count the same disks
  if (lock.Code()) return FAIL(lock.Code(), "Others change %s", mdPath);
  const RaidInfo info = ReadRaid(mdPath);
  if (!info) return FAILED("Failed to get RAID '%s' info. Can not add disk into it. ", mdPath);
  if (info->level & (RAID_5 | RAID_6) && RefuseLostStripes(*info) < 0) return -1;
  if (RAIDSBCleanFormer(mdPath) < 0) return -1;
  Arguments command = {"/sbin/mdadm", "--grow", mdPath, "-n", std::to_string(info->raidDisks + added)};
  // An array that was RAID 5 keeps all of the second parity on one disk until it is reshaped.
  constexpr int kFirstOfRaid5Layouts = 16;
  const int layout = ParseNumber(ReadFirstLine(RaidAttribute(info->number, "layout")).value_or("")).value_or(0);
  if (info->level == RAID_6 && layout >= kFirstOfRaid5Layouts) command.emplace_back("--layout=normalise");
  // The system's arrays keep room for disks that are yet to come. No other one is to lack a disk: there the tool refuses.
  constexpr int kSwapArray = 1;
  if (info->level == RAID_1 && info->number <= kSwapArray) command.emplace_back("--force");
  int status = Run(command);
  // The stripes at work have room on the new disks, where an assembly after a power failure finds them. Only where they
  // have none does the tool insist on a file.
  if (status != 0 && info->level & (RAID_5 | RAID_6)) {
    command.push_back("--backup-file=" + BackupFile(*info));
    status = Run(command);
  }
  if (status != 0) return FAIL(kErrCommand, "mdadm failed to [%s], errno=%d", CommandLine(command).c_str(), status);
  Pause(2'000'000);
  return 0;
}
