// Daemons that are driven by bits, not by configurations of their own.
#include "common/common.h"

#include "common/plugin_event.h"

#include <tebosdk/service.h>
#include <tebosdk/servicectl.h>

#include "common/outlive_caller.h"
#include "daemon/daemon_internal.h"

namespace {

constexpr const char *kWords[] = {"", "stop", "start", "restart", "reload"};

int SystemWebServer(int action) {
  constexpr char kService[] = "httpd-sys";
  constexpr int kDid = 0x200;
  if (action != ACTION_RESTART && action != ACTION_RELOAD) return 0;
  return (action == ACTION_RESTART ? TLIBServiceRestart : TLIBServiceReload)(kService) < 0 ? 0 : kDid;
}

int Printers(int action) {
  constexpr int kDid = 0x800;
  int result = 0;
  for (const char *script : {"/usr/tebo/etc/rc.d/S55cupsd.sh", "/usr/tebo/etc/rc.d/S56gcpd.sh"})
    if (access(script, X_OK) == 0 && TLIBServicectlExecWrapper(script, kWords[action]) == 0) result = kDid;
  return result;
}

int DirectoryNames(int action) {
  constexpr int kDid = 0x1000000;
  return action != ACTION_RELOAD && RunDaemonScript("/usr/tebo/etc/rc.d/S11nslcd.sh", kWords[action]) == 0 ? kDid : 0;
}

int ActOn(uint32_t daemons, int action) {
  constexpr uint32_t kReported = 0x200, kUnless = 0x20;
  constexpr int kReport = 0x40;
  int result = 0;
  if (daemons & NET_SERVICE_HTTPD_SYS) result |= SystemWebServer(action);
  if (daemons & kReported && !(daemons & kUnless) && action <= ACTION_START) result |= kReport;
  if (daemons & NET_SERVICE_PRINTER) result |= Printers(action);
  if (daemons & NET_SERVICE_RECOVERY && action == ACTION_STOP)
    for (const char *mark : {"/tmp/do_recover.chk", "/tmp/do_recover_status.chk"}) unlink(mark);
  if (daemons & NET_SERVICE_NSLCD) result |= DirectoryNames(action);
  return result;
}

// Services that a change concerns restart, and daemons that it may.
uint32_t RestartConcerned(uint32_t changes) {
  constexpr struct {
    uint32_t change;
    int type;
    uint32_t daemons;
  } kConcerned[] = {{NET_CHANGE_IP, SERVICE_TYPE_IP_SENSITIVE, NET_SERVICE_ADDRESS},
                    {NET_CHANGE_HOSTNAME, SERVICE_TYPE_HOSTNAME_SENSITIVE, NET_SERVICE_ADDRESS},
                    {NET_CHANGE_MTU, SERVICE_TYPE_MTU_SENSITIVE, NET_SERVICE_ALL}};
  int types = 0;
  uint32_t daemons = 0;
  for (const auto &row : kConcerned)
    if (changes & row.change) types |= row.type, daemons |= row.daemons;
  if (types) TLIBServiceTypeRestart(types);
  return daemons;
}

}  // namespace

int TLIBNetService(uint32_t daemons, int action, NET_SERVICE_CHANGE_EVENT *event) {
  const AsRoot root;
  if (action < ACTION_STOP || action > ACTION_RELOAD || (daemons == 0 && (!event || event->changes == 0)))
    return FAIL(kErrBadParameter, "TLIBNetService:  bad parameter");
  if (event && event->changes && action != ACTION_RESTART)
    return FAIL(kErrBadParameter, "Error! Only support ACTION_RESTART by eType");
  const auto change = [&]() -> int {
    const FileLock lock(LOCK_NET_SERVICE | TLIBC_LOCK_EXCLUSIVE, 5);
    if (!lock) return FAIL(kErrLock, "TLIBNetService: lock failed");
    return ActOn(daemons | (event ? RestartConcerned(event->changes) : 0), action);
  };
  if (!event) return OutliveCaller(change).value_or(-1);
  const auto facts = [&](PTLIBPLUGIN run, int result) {
    const auto set = [&](const char *name, int value) { return TLIBPluginSetArgByInt(run, name, value) == 0; };
    return set("SERVICE_IP_CHANGE", (event->changes & NET_CHANGE_IP) != 0) &&
                   set("SERVICE_HOSTNAME_CHANGE", (event->changes & NET_CHANGE_HOSTNAME) != 0) &&
                   set("SERVICE_MTU_CHANGE", (event->changes & NET_CHANGE_MTU) != 0) &&
                   set("SERVICE_DAEMON_ACTION", action) && set("RESULT", result)
               ? 0
               : -1;
  };
  return OutliveCaller([&] { return ChangeWithPlugins("service", "service", facts, change); }).value_or(-1);
}

int TLIBServiceStopBeforeIPChange() {
  const auto stop = [] {
    int result = TLIBNetService(NET_SERVICE_ADDRESS, ACTION_STOP, nullptr) < 0 ? -1 : 0;
    for (const char *job : {"iscsitrg-adapter", "avahi", "pppoerelay"})
      if (TLIBServicectlJobStop(job) < 0) result = -1;
    return result;
  };
  return OutliveCaller(stop).value_or(-1);
}
