#include "common/common.h"

#include <tebosdk/system.h>

#include "common/kernel/mdstat.h"
#include "common/time_limit.h"
#include "common/tmp_files.h"

namespace {

constexpr unsigned int kPackageLock = 0x10000000;

bool IsRecovering() {
  const auto arrays = ReadMdStat();
  if (!arrays) return true;  // it can't be ruled out
  const auto recovers = [](const MdStat &array) { return array.action == "recovery" && !array.waits; };
  return std::any_of(arrays->begin(), arrays->end(), recovers) && (RECORD(kErrRecovery), true);
}

// Also when that can't be told in time: meanwhile no package can be installed.
bool IsBackingUp() {
  constexpr int kSeconds = 60;
  return Run(WithinSeconds(kSeconds, {"/usr/libexec/power_off/BackupPowerOff.sh"})) != 0 ||
         Run(WithinSeconds(kSeconds, {"/usr/libexec/power_off/LunBackupPowerOff.sh"})) != 0;
}

}  // namespace

int TEBOSystemCheckSoftPoweroffFeasibility(PTLIBSZLIST *running) {
  const AsRoot root;
  if (INVALID(!running || !*running)) return -1;
  const auto push = [running](const char *label) { return TLIBCSzListPush(running, label) >= 0; };
  if (IsRecovering() && !push("volume:volume_repair_title:Volume recovery")) return -1;
  const FileLock packages(kPackageLock | TLIBC_LOCK_SHARED, 5);  // none is installed during the other checks
  if (!packages && !push("mainmenu:leaf_packagemanage:Crateyard")) return -1;
  if (IsOwnFile("/tmp/.UpgradePGSQLDatabase") && !push("service:pgsql_upgrade:Database Upgrade Task")) return -1;
  if (IsBackingUp() && !push("service:backup_task:Backup Task")) return -1;
  return (*running)->count;
}
