// Older names for services, as numbers.
#include "common/common.h"

#include <tebosdk/afputil.h>
#include <tebosdk/printer.h>
#include <tebosdk/service.h>
#include <tebosdk/servicedata.h>

#include "daemon/daemon_internal.h"

namespace {

constexpr int kNone = SERVICE_DATA_NONE;

const TEBO_SERVICE_INFO kServices[] = {{.name = "web", .data = {SERVICE_DATA_WEB, kNone}},
                                       {.name = "pgsql",
                                        .process = "/run/postgresql/postmaster.pid",
                                        .action = TEBOServiceSTDAction,
                                        .status = TEBOServiceSTDStatus,
                                        .data = {SERVICE_DATA_PGSQL, kNone}},
                                       {.name = "printer",
                                        .status = [](const TEBO_SERVICE_INFO *) { return TEBOServicePrinterStatus(); },
                                        .daemons = NET_SERVICE_PRINTER,
                                        .data = {SERVICE_DATA_PRINTER, kNone}},
                                       {.name = "userhome",
                                        .runkey = "userHomeEnable",
                                        .action = TEBOServiceUserHome,
                                        .status = TEBOServiceSTDStatus,
                                        .data = {SERVICE_DATA_HOMES, kNone}},
                                       {.name = "telnet",
                                        .script = "/usr/tebo/etc/rc.d/S03inetd.sh",
                                        .runkey = "runtelnet",
                                        .action = TEBOServiceTelnet,
                                        .status = [](const TEBO_SERVICE_INFO *) { return TEBOServiceTelnetStatus(); },
                                        .data = {kNone}},
                                       {.data = {kNone}}};

constexpr int kDispatched[] = {ACTION_START, ACTION_STOP, ACTION_RESTART};
constexpr const char *kLegacyWords[] = {"start", "stop", "restart"};

bool IsRunKeyOn(const char *runkey) {
  const FileLock lock(LOCK_TEBOINFO | TLIBC_LOCK_SHARED, 5);
  return lock && TLIBCFileCheckKeyValue(kSettings, runkey, "no", 1) != 1;
}

bool IsAlive(const char *process) {
  if (strchr(process, '/')) return TLIBCProcAliveByPidFile(process) == 1;
  pid_t processes[256];
  return TLIBCPs(process, processes, std::size(processes)) > 0;
}

}  // namespace

const TEBO_SERVICE_INFO *TEBOServiceInfoGet(int id) {
  const AsRoot root;
  return id < 0 || id > LEGACY_SERVICES ? RECORD(kErrBadParameter) : kServices + id;
}

const int *TEBOServiceShareIDGet(int id) {
  const AsRoot root;
  const TEBO_SERVICE_INFO *service = TEBOServiceInfoGet(id);
  return service ? service->data : nullptr;
}

const TEBO_SERVICE_INFO *TEBOServiceGetByShareName(const char *share) {
  const AsRoot root;
  if (INVALID(!share)) return nullptr;
  const int id = TEBOServiceShareIDGetByShareName(share);
  for (const TEBO_SERVICE_INFO &service : kServices)
    for (const int *data = service.data; *data != kNone; data++)
      if (*data == id) return &service;
  return nullptr;
}

int TEBOServiceActionSet(int id, int action) {
  const AsRoot root;
  const TEBO_SERVICE_INFO *service = TEBOServiceInfoGet(id);
  if (!service || !service->name) return RECORD(kErrModelLacks);
  if (service->action) {
    const int result = service->action(service, action);
    if (result != 0) LOG(LOG_DEBUG, "Service %s act failed", service->name);
    return result;
  }
  if (service->runkey)
    return FAIL(kErrJobNotRunning, "Unmanaged Service %s found! SHOULD have an action interface", service->name);
  if (!service->daemons) return FAIL(kErrJobNotRunning, "Weird Service %s found! no runkey & scripts", service->name);
  if (action < LEGACY_START || action > LEGACY_RESTART)
    return FAIL(kErrBadParameter, "Illegal action with Daemon %s", service->name);
  if (TLIBNetService(service->daemons, kDispatched[action], nullptr) > 0) return 0;
  return FAIL(kErrScript, "Action of Daemon %s Failed", service->name);
}

int TEBOServiceStatusGet(int id) {
  const AsRoot root;
  const TEBO_SERVICE_INFO *service = TEBOServiceInfoGet(id);
  return service && service->status ? service->status(service) : (RECORD(kErrBadParameter), 0);
}

int TEBOServiceSTDAction(const TEBO_SERVICE_INFO *service, int action) {
  const AsRoot root;
  if (INVALID(!service || action < LEGACY_START || action > LEGACY_RESTART)) return -1;
  for (const int *data = service->data; action == LEGACY_START && *data && *data != kNone; data++)
    if (TEBOServiceShareSet(*data) < 0) return -1;
  if (service->runkey && action != LEGACY_RESTART &&
      SetSetting(service->runkey, action == LEGACY_START ? "yes" : "no") < 0)
    return -1;
  if (service->daemons)
    return TLIBNetService(service->daemons, kDispatched[action], nullptr) > 0
               ? 0
               : int{FAIL(kErrScript, "TLIBNetService failed with id=%u", service->daemons)};
  return service->script ? RunDaemonScript(service->script, kLegacyWords[action]) : 0;
}

int TEBOServiceSTDStatus(const TEBO_SERVICE_INFO *service) {
  const AsRoot root;
  if (INVALID(!service)) return 0;
  const bool hasData = *service->data && *service->data != kNone;
  if (!service->runkey && !service->process && !hasData) return 0;
  if (service->runkey && !IsRunKeyOn(service->runkey)) return 0;
  for (const int *data = service->data; *data && *data != kNone; data++) {
    TEBO_SERVICE_SETTING setting;
    if (TEBOServiceSettingGet(*data, &setting) != 1) return 0;
  }
  return !service->process || IsAlive(service->process);
}

int TEBOServiceAFP(const TEBO_SERVICE_INFO *service, int action) {
  const AsRoot root;
  if (TEBOServiceSTDAction(service, action) < 0) return -1;
  if (action != LEGACY_RESTART && TLIBServiceRestart("avahi") < 0) FAILED_BY("Failed to restart 'avahi'");
  return 0;
}

int TEBOServiceAFPStatus() {
  const AsRoot root;
  return TEBOAppleQueryNetwork() >= 1 && TEBOAppleTestAppleRunning() == 1;
}

int TEBOServicePrinterStatus() {
  const AsRoot root;
  return TEBOPrinterIsActive();
}
