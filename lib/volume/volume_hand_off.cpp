// A machine without disks of its own lives on external ones: what it has on one of them must leave before that goes.
#include "common/common.h"

#include <tebosdk/daemon.h>
#include <tebosdk/fs.h>
#include <tebosdk/printer.h>
#include <tebosdk/service.h>
#include <tebosdk/servicedata.h>
#include <tebosdk/swap.h>
#include <tebosdk/system.h>

#include "common/background.h"
#include "common/fields.h"
#include "volume/volume_external.h"

namespace {

constexpr char kEjectButton[] = "/tmp/NORMAL_EJECT", kPackages[] = "/usr/tebo/bin/tebopkg", kNoVolume[] = "no-volume";

// A machine that goes on with swapped pages on a disk that is gone would crash at some later time: better now, in order.
void Reboot() { TLIBSysInit(1); }

void TakeSwapOff(const std::string &volume) {
  const std::string file = volume + "/@sharebin/@tmp/swapfile", swaps = ReadFile("/proc/swaps").value_or("");
  bool isUsed = false;
  for (const std::string_view line : Fields(swaps, '\n')) {
    if (line.find("/proc/invalidfile") != std::string_view::npos) {
      LOG(LOG_ERR, "Invalid swapfile existed");
      return Reboot();
    }
    isUsed = isUsed || line.substr(0, line.find_first_of(" \t")) == file;
  }
  if (!isUsed || Run({"/sbin/swapoff", file}) == 0) return;
  LOG(LOG_ERR, "Failed to swapoff [%s]", file.c_str());
  Reboot();
}

// Finds a place for the data of a service on another USB disk that is mounted now.
bool PlaceElsewhere(int service, const std::string &volume) {
  const auto mounts = ReadMounts();
  if (!mounts) return false;
  for (const Mount &mount : *mounts) {
    VOLUME_PATH_INFO other;
    if (mount.path == volume || VolumePathParseEx(mount.path.c_str(), &other) < 0 || other.type != VOLUME_USB ||
        mount.path != other.root)
      continue;
    if (service == SERVICE_DATA_PGSQL && TEBOFSHasFreeSizeForMetaDataStore(other.root) != 1) continue;
    if (TEBOServiceSet(service, other.root) == 0) return true;
    FAILED_BY("Failed to set [%d] to [%s]", service, other.root);
  }
  return false;
}

bool IsDatabaseOn(const std::string &volume) {
  TEBO_SERVICE_SETTING setting;
  if (TEBOServiceSettingGet(SERVICE_DATA_PGSQL, &setting) < 0) return FAILED_BY("Failed to Get info of PGSQL"), false;
  char uuid[64];
  return volume == setting.volumePath ||
         (TEBOFSUuidGet(volume.c_str(), uuid, sizeof uuid) == 0 && KeyValue(kSettings, "pgsql_fs_uuid") == uuid);
}

HandOff::Database MoveDatabase(const std::string &volume) {
  if (!IsDatabaseOn(volume)) return HandOff::kElsewhere;
  if (Run({kPackages, "stop-depend", "pgsql"}) != 0) LOG(LOG_ERR, "Fail to stop packages that depend on pgsql");
  if (TLIBServicePauseByReason("pgsql", kNoVolume) < 0) return FAILED_BY("Failed to pause pgsql."), HandOff::kPaused;
  if (KeyValue(kSettings, "pgsql_autoselect") != "yes") return HandOff::kPaused;
  if (access(kEjectButton, F_OK) == 0) {
    LOG(LOG_INFO, "Eject Button is pressed. No need to auto-select System Database.");
    return HandOff::kPaused;
  }
  if (PlaceElsewhere(SERVICE_DATA_PGSQL, volume)) return HandOff::kMoved;
  LOG(LOG_ERR, "Fail to set pgsql");
  return HandOff::kPaused;
}

// Printers that others reach by way of this machine are no longer offered.
void RemovePrinters() {
  StringList printers;
  if (!printers || TEBOPrinterProcUsbtabIdEnum(&printers.get) < 0)
    return static_cast<void>(FAILED_BY("enum cups printer failed"));
  for (const char *printer : printers) {
    for (const char *key : {"enable airprint", "enable google cloud print"})
      if (TLIBCFileSetSectionValue("/usr/tebo/etc/printer.conf", printer, key, "off", "\t%s = %s\n") < 0)
        return static_cast<void>(FAILED_BY("Fail to set airprint value of %s.", printer));
    Run({"/usr/tebo/etc/rc.d/S55cupsd.sh", "uninstall", printer});
  }
  if (printers.size() == 0) return;
  if (TLIBServiceRestart("avahi") < 0)
    FAILED_BY("Failed to restart avahi.");
  else if (TLIBNetService(NET_SERVICE_PRINTER, ACTION_RELOAD, nullptr) < 1)
    FAILED_BY("Failed to sighup printer service.");
}

void MovePrinterQueue(const std::string &volume) {
  TEBO_SERVICE_SETTING setting;
  if (TEBOServiceSettingGet(SERVICE_DATA_PRINTER, &setting) < 0)
    return static_cast<void>(FAILED_BY("Failed to Get info of PRINTER"));
  if (volume != setting.volumePath) return;
  RemovePrinters();
  if (TLIBNetService(NET_SERVICE_PRINTER, ACTION_STOP, nullptr) < 1)
    return static_cast<void>(FAILED_BY("Action of Printer Daemon  Failed"));
  if (!PlaceElsewhere(SERVICE_DATA_PRINTER, volume) &&
      !(TLIBCIsRouterOS() && TEBOServiceSet(SERVICE_DATA_PRINTER, "/volume1") == 0))
    return LOG(LOG_ERR, "Failed to set PRINTER");
  if (TLIBNetService(NET_SERVICE_PRINTER, ACTION_START, nullptr) < 1) FAILED_BY("Action of Printer Daemon Failed");
}

void PutSwapElsewhere() {
  constexpr char kSwapAction[] = "/usr/tebo/bin/swapaction";
  if (access(kEjectButton, F_OK) == 0) return LOG(LOG_INFO, "Eject Button is pressed. No need to switch swap.");
  if (TLIBCBlProcessIsAlive("swapaction") > 0 || TEBOIsSwapEnable("swapfile") == 1) return;
  if (Run({kSwapAction, "on"}) != 0) LOG(LOG_ERR, "Fail to swap on");
}

void ResumeDatabase() {
  if (TLIBServiceResumeByReason("pgsql", kNoVolume) < 0) FAILED_BY("Failed to start PGSQL");
  if (Run({kPackages, "start-depend", "pgsql"}) != 0) LOG(LOG_ERR, "Fail to start packages that depend on pgsql");
}

}  // namespace

HandOff::HandOff(const char *volume) {
  const KeepRecord keep;
  TakeSwapOff(volume);
  database_ = MoveDatabase(volume);
  MovePrinterQueue(volume);
}

void HandOff::Finish(bool isGone) const {
  InBackground([&] {  // nobody waits for daemons to start
    PutSwapElsewhere();
    if (database_ == kMoved || (database_ == kPaused && !isGone)) ResumeDatabase();
  });
}
