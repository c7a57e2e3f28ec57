// Single daemons, each with a script or settings of its own.
#include "common/common.h"

#include "common/accounts/account_folders.h"

#include <signal.h>
#include <tebosdk/backup.h>
#include <tebosdk/service.h>
#include <tebosdk/servicedata.h>
#include <tebosdk/user.h>

#include "common/processes.h"
#include "daemon/daemon_internal.h"

int TEBOSNMPService(int action) {
  const AsRoot root;
  constexpr char kScript[] = "/usr/tebo/etc/rc.d/S08snmpd.sh";
  if (action == ACTION_STOP || action == ACTION_START)
    return RunDaemonScript(kScript, action == ACTION_STOP ? "stop" : "start");
  if (action != ACTION_RELOAD || AskDaemon("/var/run/snmpd.pid", SIGHUP) >= 0) return 0;
  return FAILED("TEBOSNMPService call system error.");
}

int TEBOMySQLService(int on) {
  const AsRoot root;
  if (INVALID(on != 0 && on != 1) || SetSetting("runmysql", on ? "yes" : "no") < 0) return -1;
  return RunDaemonScript("/usr/tebo/etc/rc.d/S21mysql.sh", on ? "start" : "stop");
}

int TEBOUpnpDaemonAction(int action) {
  const AsRoot root;
  constexpr char kScript[] = "/usr/tebo/etc/rc.d/S10UPnPportmap.sh";
  if (action < ACTION_STOP || action > ACTION_RELOAD) return 1;
  const bool starts = action == ACTION_START || action == ACTION_RESTART;
  if (!starts && TLIBCBlProcessIsAlive("upnpd") != 1) return 0;
  const int result =
      action == ACTION_RELOAD ? AskDaemon("/var/run/upnpd.pid", SIGHUP) : Run({kScript, starts ? "restart" : "stop"});
  return result == 0 ? 1 : int{FAIL(kErrScript, "Failed to do action %d to upnpd, return=%d", action, result)};
}

int TEBOServiceNetBkp(const TEBO_SERVICE_INFO *service, int action) {
  if (action == LEGACY_RESTART) return TEBOServiceSTDAction(service, action);
  if (INVALID(action != LEGACY_START && action != LEGACY_STOP)) return -1;
  if (action == LEGACY_START) {
    TEBO_SERVICE_SETTING setting;
    char volume[PATH_MAX];
    if (TEBOServiceSettingGet(SERVICE_DATA_NETBACKUP, &setting) < 0 ||
        TEBOServiceNewVolumeDecide(&setting, volume, sizeof volume) < 1)
      return -1;
    if (TEBOServiceSet(SERVICE_DATA_NETBACKUP, volume) < 0)
      return FAILED_BY("Failed to set service's share: volume = %s.", volume);
  }
  const bool on = action == LEGACY_START;
  return TEBONetBkpEnable(on) < 0 ? FAILED("Failed to %s netbackup service", on ? "enable" : "disable") : 0;
}

int TEBOPPhotoService(int on) {
  const AsRoot root;
  if (INVALID(on != 0 && on != 1)) return -1;
  const int written = TLIBCFileSetKeyValue("/var/packages/PictoPort/etc/settings.conf", "runpersonalpictoport",
                                           on ? "yes" : "no", "%s=\"%s\"\n");
  return TLIBServiceRestart("avahi") < 0 || written != 1 ? -1 : 0;
}

int TEBOUserAlbumDefRightGet(const char *user, int *isPublic) {
  const AsRoot root;
  if (INVALID(!user || !isPublic)) return -1;
  if (UserSettings(user).empty()) return -1;
  *isPublic = IsUserSettingOn(user, "albumdefpublic");
  return 0;
}

int TEBOUserAlbumDefRightSet(const char *user, int isPublic) {
  const AsRoot root;
  if (INVALID(!user || (isPublic != 0 && isPublic != 1))) return -1;
  return SetUserSetting(user, "albumdefpublic", isPublic ? "yes" : "no");
}

int TEBOWebService(int on) {
  constexpr char kService[] = "siteport", kShare[] = "web";
  if (INVALID(on != 0 && on != 1)) return -1;
  if (!on) return TLIBServiceStop(kService, 0) < 0 ? -1 : TLIBServiceShareUnregister(kService, kShare);
  const int reasons = ServiceIsContainPauseReason(kService);
  const int started =
      reasons == 1 ? TLIBServicecfgRunKeySet(kService, TLIB_SERVICE_RUNKEY_ENABLE) : TLIBServiceStart(kService, 0);
  return reasons < 0 || started < 0 ? -1 : TLIBServiceShareRegister(kService, kShare);
}
