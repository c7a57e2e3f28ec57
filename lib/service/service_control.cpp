// Starting and stopping services, with what they need and what needs them.
#include "common/common.h"

#include <tebosdk/log.h>
#include <tebosdk/sysevent.h>

#include "base/deadline.h"
#include "service/service_internal.h"

namespace {

// "system" stands for the appliance itself in the lists of what services need.
bool IsNoService(const char *service, Place caller = Here()) {
  if (service && *service && strcmp(service, "system") != 0) return false;
  return TLIBCErrSetEx(kErrBadParameter, caller.file, caller.line), true;
}

int SetPaused(const char *service, int why) {
  const KeepRecord record;
  if (TLIBServicecfgRunKeySet(service, TLIB_SERVICE_RUNKEY_PAUSE) < 0)
    FAILED_BY("Failed to set service [%s] runekey to pause.", service);
  else
    LOG(LOG_INFO, "teboservice: required resource/service is not ready, change [%s] status to pause.[0x%04X]", service,
        why);
  return -2;
}

// An order is carried out before the daemon has come up, or has found a moment later that it can't.
bool ComesUp(const char *service) {
  constexpr useconds_t kMoment = 400000;
  int status;
  for (Deadline end(10); TLIBServiceStatusGet(service, &status) == 0;) {
    if (status == SERVICE_STATUS_RUNNING) return usleep(kMoment), TLIBServiceIsRunning(service);
    if (!end.Sleep()) return false;
  }
  return false;
}

int Start(const char *service, bool force, bool *wasRunning) {
  int status;
  if (IsNoService(service) || TLIBServiceStatusGet(service, &status) < 0) return -1;
  if (status == SERVICE_STATUS_RUNNING) return *wasRunning = true, 0;

  const StringList requirements, conflicts;
  PTLIBSZLIST needed = requirements.get, conflicting = conflicts.get;
  if (ServicecfgPreStartCheck(service, &needed, &conflicting) < 0)
    return TLIBCErrGet() == kErrNotReady ? SetPaused(service, kErrNotReady) : -1;
  const Names required = TakeNames(needed);
  constexpr int kNotDisabled = SERVICE_STATUS_RUNNING | SERVICE_STATUS_STOPPED | SERVICE_STATUS_PAUSED;
  const auto disabled = WithStatus(required, SERVICE_STATUS_DISABLED);
  const auto stopped = WithStatus(required, ~SERVICE_STATUS_RUNNING);
  const auto rivals = WithStatus(TakeNames(conflicting), kNotDisabled);
  if (!disabled || !stopped || !rivals) return -1;
  if (!force && !disabled->empty()) return RECORD(kErrDependency), SetPaused(service, kErrDependency);
  if (!force && !rivals->empty()) return RECORD(kErrConflict);
  for (const std::string &rival : *rivals)
    if (TLIBServiceStop(rival.c_str(), 1) < 0) return -1;

  Names order = *stopped;
  order.emplace_back(service);
  for (const std::string &each : order)
    if (ServiceInitJobAction(each.c_str(), ACTION_SERVICE_START) < 0 ||
        TLIBServicecfgRunKeySet(each.c_str(), TLIB_SERVICE_RUNKEY_ENABLE) < 0)
      return -1;
  if (!ComesUp(service)) return FAIL(kErrJobNotRunning, "teboservice: [%s] has ended at once", service);
  TLIBServiceEventEmit(service, ACTION_SERVICE_START);
  return 0;
}

int Stop(const char *service, bool force, bool *wasStopped) {
  int runKey;
  if (IsNoService(service) || TLIBServicecfgRunKeyGet(service, &runKey) < 0) return -1;
  const auto config = ReadServiceConfig(service);
  if (!config) return -1;
  // A stop that failed has switched the service off already: its jobs may run.
  if (runKey == TLIB_SERVICE_RUNKEY_DISABLE) return *wasStopped = true, StopUnusedJobs(*config);
  auto dependants = DependantsOf(service);
  if (dependants) std::erase(*dependants, "system");
  auto order = dependants ? WithStatus(*dependants, ~SERVICE_STATUS_DISABLED) : std::nullopt;
  if (!order) return -1;
  if (!force && !order->empty()) return RECORD(kErrDependency), -2;
  order->emplace_back(service);
  for (const std::string &each : *order)
    if (TLIBServicecfgRunKeySet(each.c_str(), TLIB_SERVICE_RUNKEY_DISABLE) < 0 ||
        ServiceInitJobAction(each.c_str(), ACTION_SERVICE_STOP) < 0)
      return -1;
  TLIBServiceEventEmit(service, ACTION_SERVICE_STOP);
  return 0;
}

int ActOnEnabled(const char *service, int action, const char *word) {
  int runKey;
  LOG(LOG_INFO, "teboservice: %s [%s] ...", word, service);
  if (TLIBServicecfgRunKeyGet(service, &runKey) < 0) return FAILED_BY("teboservice: failed to %s [%s].", word, service);
  if (runKey != TLIB_SERVICE_RUNKEY_ENABLE)
    return LOG(LOG_INFO, "teboservice: [%s] is not enabled, skip %s action ...", service, word), 0;
  if (ServiceInitJobAction(service, action) < 0) return FAILED_BY("teboservice: failed to %s [%s].", word, service);
  TLIBServiceEventEmit(service, action);
  LOG(LOG_INFO, "teboservice: finish %s [%s].", word, service);
  return 0;
}

}  // namespace

int ServicecfgPreStartCheck(const char *service, PTLIBSZLIST *required, PTLIBSZLIST *conflicts) {
  const AsRoot root;
  if (INVALID(!service || !required || !*required || !conflicts || !*conflicts)) return -1;
  auto needed = RequirementsOf(service);
  if (!needed) return -1;
  std::erase(*needed, "system");
  Names all = *needed;
  all.emplace_back(service);
  const int ready = AreResourcesReady(all, TLIB_SERVICECFG_VOLUME | TLIB_SERVICECFG_SHARE | TLIB_SERVICECFG_CUSTOM);
  if (ready <= 0) return ready < 0 ? -1 : int{RECORD(kErrNotReady)};
  const StringList names;
  PTLIBSZLIST list = names.get;
  if (GiveNames(all, &list) < 0 || ServicecfgConflictServGet(list, conflicts) < 0) return -1;
  return GiveNames(*needed, required);
}

int TLIBServiceStart(const char *service, int force) {
  const AsRoot root;
  if (INVALID(!service)) return -1;
  LOG(LOG_INFO, "teboservice: [%s] starting ...", service);
  bool wasRunning = false;
  const int result = Start(service, force != 0, &wasRunning);
  if (result == 0)
    LOG(LOG_INFO, wasRunning ? "teboservice: [%s] is already started." : "teboservice: [%s] started.", service);
  else
    LogLineWithRecord(LOG_INFO, Here().file, Here().line, "teboservice: [%s] start failed.", service);
  if (!wasRunning && result != -2) ServicecfgLogServAction(service, true, result == 0);
  return result;
}

int TLIBServiceStop(const char *service, int force) {
  const AsRoot root;
  if (INVALID(!service)) return -1;
  LOG(LOG_INFO, "teboservice: [%s] stopping ...", service);
  bool wasStopped = false;
  const int result = Stop(service, force != 0, &wasStopped);
  if (result == 0)
    LOG(LOG_INFO, wasStopped ? "teboservice: [%s] is already stopped." : "teboservice: [%s] stopped.", service);
  else
    LogLineWithRecord(LOG_INFO, Here().file, Here().line, "teboservice: [%s] stop failed", service);
  if (!wasStopped && result != -2) ServicecfgLogServAction(service, false, result == 0);
  return result;
}

int TLIBServiceRestart(const char *service) {
  return IsNoService(service) ? -1 : ActOnEnabled(service, ACTION_SERVICE_RESTART, "restart");
}

int TLIBServiceReload(const char *service) {
  return INVALID(!service) ? -1 : ActOnEnabled(service, ACTION_SERVICE_RELOAD, "reload");
}

int TLIBServiceEventEmit(const char *service, int action) {
  constexpr const char *kActions[] = {"start", "stop", "restart", "reload", "pause"};
  if (INVALID(!service || action < 0 || action >= static_cast<int>(std::size(kActions)))) return -1;
  const KeepRecord record;
  StringHash pairs;
  if (!pairs || !pairs.Set("SERVICE_NAME", service) || !pairs.Set("SERVICE_ACTION", kActions[action]))
    return FAILED("Failed to set parameters");
  if (TLIBSyseventEmit("tebo.service.action", pairs.get, 1) == 0) return 0;
  return FAILED("Failed to emit service action event for [%s]", service);
}

int ServicecfgLogServAction(const char *service, int isStart, int ok) {
  if (INVALID(!service)) return -1;
  constexpr unsigned kStarted = 0x13900001, kStopped = 0x13900002, kFailedAfter = 2;
  const KeepRecord record;
  char name[1024];
  if (TLIBServicecfgServiceNameGet(service, name, sizeof name) != 1) return 0;
  return TEBOLogSet1(1, 1, (isStart ? kStarted : kStopped) + (ok ? 0 : kFailedAfter), name, "", "", "");
}
