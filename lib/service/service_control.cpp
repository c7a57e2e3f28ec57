// Starting and stopping services, with what they need and what needs them.
#include "common/common.h"

#include <tebosdk/log.h>
#include <tebosdk/servicectl.h>
#include <tebosdk/sysevent.h>

#include "base/deadline.h"
#include "common/outlive_caller.h"
#include "service/service_internal.h"

namespace {

constexpr char kHalfOff[] = "half_off";  // a key of the run-time layer

bool IsNoService(const char *service, Place caller = Here()) {
  if (service && *service && strcmp(service, kSystem) != 0) return false;
  return TLIBCErrSetEx(kErrBadParameter, caller.file, caller.line), true;
}

// Those that wait for one which was off, and is on or waits itself now, start with the system again.
void LetWaitingComeBack(const std::string &service) {
  const KeepRecord record;
  for (const std::string &name : DependantsOf(service).value_or(Names())) {
    const auto config = ReadServiceConfig(name);
    if (config && config->RunKey() == TLIB_SERVICE_RUNKEY_PAUSE) ServiceSetOverride(name.c_str(), 1);
  }
}

// It starts with the system, also when it was off until now, unless what it requires is off.
int SetPaused(const char *service, int why, bool wasOff) {
  const KeepRecord record;
  if (SetServiceRunKey(service, TLIB_SERVICE_RUNKEY_PAUSE, !wasOff) < 0 || ServiceSetOverride(service, 1) < 0)
    FAILED_BY("Failed to set service [%s] runekey to pause.", service);
  else
    LOG(LOG_INFO, "teboservice: required resource/service is not ready, change [%s] status to pause.[0x%04X]", service,
        why);
  if (wasOff) LetWaitingComeBack(service);
  return -2;
}

// An order is carried out before a daemon has come up.
bool ComesUp(const std::string &service) {
  const auto config = ReadServiceConfig(service);
  for (Deadline end(10); config;) {
    if (HasComeUp(*config)) return true;
    if (!end.Sleep()) break;
  }
  return FAIL(kErrJobNotRunning, "teboservice: [%s] doesn't come up", service.c_str()), false;
}

struct Switched {
  std::string service;
  int runKey;  // as it was before
};

// Starts them in turn, each marked before: when it can't be marked nothing runs that is off. Of those that are off only
// these are switched on: another caller may have decided on the others since.
int SwitchOn(const Names &order, const Names &off, std::vector<Switched> *switched) {
  for (const std::string &service : order) {
    int runKey;
    const char *name = service.c_str();
    if (TLIBServicecfgRunKeyGet(name, &runKey) < 0) return -1;
    if (SetServiceRunKey(service, TLIB_SERVICE_RUNKEY_ENABLE, !HasName(off, service)) == 0 &&
        ActAsDecided(name, ACTION_SERVICE_START) == 0) {
      switched->push_back({service, runKey});
      continue;
    }
    const KeepRecord record;
    int now;  // another caller may have decided since
    if (runKey != TLIB_SERVICE_RUNKEY_ENABLE && TLIBServicecfgRunKeyGet(name, &now) == 0 &&
        now == TLIB_SERVICE_RUNKEY_ENABLE)
      SwitchOff(service, runKey);  // one of two jobs may run
    return -1;
  }
  for (const std::string &service : off) LetWaitingComeBack(service);
  return ComesUp(order.back()) ? 0 : -1;
}

// Switches off what may not run beside those, and on again when they don't start.
int SwitchOver(const Names &rivals, const Names &order, const Names &wereOff) {
  std::vector<Switched> off, on;
  const auto change = [&] {
    for (const std::string &rival : rivals) {
      auto users = UsersToStop(rival, true);
      if (!users) return -1;
      users->push_back(rival);
      for (const std::string &each : *users) {
        int runKey;
        if (TLIBServicecfgRunKeyGet(each.c_str(), &runKey) < 0) return -1;
        off.push_back({each, runKey});
      }
      if (TLIBServiceStop(rival.c_str(), 1) < 0) return -1;
    }
    return SwitchOn(order, wereOff, &on) == 0 && EndedOf({order.back()}).empty() ? 0 : -1;
  };
  if (change() == 0) return 0;
  const KeepRecord record;
  for (auto each = on.rbegin(); each != on.rend(); ++each)
    if (each->runKey != TLIB_SERVICE_RUNKEY_ENABLE) SwitchOff(each->service, each->runKey);
  for (auto each = off.rbegin(); each != off.rend(); ++each) {
    const char *name = each->service.c_str();
    if (TLIBServicecfgRunKeySet(name, each->runKey) < 0) continue;
    if (each->runKey != TLIB_SERVICE_RUNKEY_ENABLE)
      SwitchOff(each->service, each->runKey);
    else if (ActAsDecided(name, ACTION_SERVICE_START) == 0)
      TLIBServiceEventEmit(name, ACTION_SERVICE_START);
  }
  return -1;
}

// A start that was interrupted may have left this out.
bool StartsWithSystem(const char *service) {
  const auto config = ReadServiceConfig(service);
  const Names jobs = config ? config->List(TLIB_SERVICECFG_UPSTART) : Names();
  return std::all_of(jobs.begin(), jobs.end(), [](auto &job) { return TLIBServicectlIsJobEnabled(job.c_str()); });
}

int Start(const char *service, bool force, bool staysOff, bool *wasRunning) {
  int status;
  if (IsNoService(service) || TLIBServiceStatusGet(service, &status) < 0) return -1;
  const bool isOff = status == SERVICE_STATUS_DISABLED;
  if (isOff ? staysOff : status == SERVICE_STATUS_RUNNING && StartsWithSystem(service)) return *wasRunning = true, 0;

  const StringList requirements, conflicts;
  PTLIBSZLIST needed = requirements.get, conflicting = conflicts.get;
  if (ServicecfgPreStartCheck(service, &needed, &conflicting) < 0)
    return TLIBCErrGet() == kErrNotReady ? SetPaused(service, kErrNotReady, isOff) : -1;
  const Names required = TakeNames(needed);
  auto disabled = WithStatus(required, SERVICE_STATUS_DISABLED);
  auto order = WithStatus(required, ~SERVICE_STATUS_RUNNING);
  const auto rivals = WithStatus(TakeNames(conflicting), ~SERVICE_STATUS_DISABLED);
  if (!disabled || !order || !rivals) return -1;
  if (!force && !disabled->empty()) return RECORD(kErrDependency), SetPaused(service, kErrDependency, isOff);
  if (!force && !rivals->empty()) return RECORD(kErrConflict);
  order->emplace_back(service);
  if (isOff) disabled->emplace_back(service);
  std::vector<Switched> on;
  return rivals->empty() ? SwitchOn(*order, *disabled, &on) : SwitchOver(*rivals, *order, *disabled);
}

int Stop(const char *service, bool force, bool *wasStopped) {
  int runKey;
  if (IsNoService(service) || TLIBServicecfgRunKeyGet(service, &runKey) < 0) return -1;
  const auto config = ReadServiceConfig(service);
  if (!config) return -1;
  if (runKey == TLIB_SERVICE_RUNKEY_DISABLE && !IsHalfOff(*config)) return *wasStopped = true, StopUnusedJobs(*config);
  auto order = UsersToStop(service, true);
  if (!order) return -1;
  const auto isOn = [](const std::string &each) { return TLIBServiceIsEnabled(each.c_str()) == 1; };
  if (!force && std::any_of(order->begin(), order->end(), isOn)) return RECORD(kErrDependency), -2;
  order->emplace_back(service);
  for (const std::string &each : *order)
    if (SwitchOff(each, TLIB_SERVICE_RUNKEY_DISABLE) < 0) return -1;
  TLIBServiceEventEmit(service, ACTION_SERVICE_STOP);
  return 0;
}

int ActOnEnabled(const char *service, int action, const char *word) {
  int runKey;
  LOG(LOG_INFO, "teboservice: %s [%s] ...", word, service);
  if (TLIBServicecfgRunKeyGet(service, &runKey) < 0) return FAILED_BY("teboservice: failed to %s [%s].", word, service);
  if (runKey != TLIB_SERVICE_RUNKEY_ENABLE)
    return LOG(LOG_INFO, "teboservice: [%s] is not enabled, skip %s action ...", service, word), 0;
  if (ActAsDecided(service, action) < 0 || (action == ACTION_SERVICE_RESTART && !EndedOf({service}).empty()))
    return FAILED_BY("teboservice: failed to %s [%s].", word, service);
  TLIBServiceEventEmit(service, action);
  LOG(LOG_INFO, "teboservice: finish %s [%s].", word, service);
  return 0;
}

int StopAndTell(const char *service, bool force) {
  LOG(LOG_INFO, "teboservice: [%s] stopping ...", service);
  bool wasStopped = false;
  const int result = Stop(service, force, &wasStopped);
  if (result == 0)
    LOG(LOG_INFO, wasStopped ? "teboservice: [%s] is already stopped." : "teboservice: [%s] stopped.", service);
  else
    LogLineWithRecord(LOG_INFO, Here().file, Here().line, "teboservice: [%s] stop failed", service);
  if (!wasStopped && result != -2) ServicecfgLogServAction(service, false, result == 0);
  return result;
}

}  // namespace

bool IsHalfOff(const ServiceConfig &config) { return config.Text(kHalfOff) == "yes"; }

int SwitchOff(const std::string &service, int runKey) {
  const char *name = service.c_str();
  const int action = runKey == TLIB_SERVICE_RUNKEY_PAUSE ? ACTION_SERVICE_PAUSE : ACTION_SERVICE_STOP;
  if (TLIBServicecfgStrSet(name, kHalfOff, "yes", kRunTime) < 0 || SetServiceRunKey(service, runKey, true) < 0 ||
      ActAsDecided(name, action) < 0)
    return -1;
  return TLIBServicecfgStrSet(name, kHalfOff, nullptr, kRunTime);
}

std::optional<Names> UsersToStop(const std::string &service, bool pausedToo) {
  const auto dependants = DependantsOf(service);
  if (!dependants) return std::nullopt;
  Names users;
  for (const std::string &name : *dependants) {
    if (name == kSystem) continue;
    const auto config = ReadServiceConfig(name);
    const int runKey = config ? config->RunKey() : 0;
    if (runKey == 0) return std::nullopt;
    if (runKey == TLIB_SERVICE_RUNKEY_ENABLE || (pausedToo && runKey == TLIB_SERVICE_RUNKEY_PAUSE) ||
        IsHalfOff(*config))
      users.push_back(name);
  }
  return users;
}

int BeginStart(const char *service, bool force, Names *begun, bool staysOff) {
  LOG(LOG_INFO, "teboservice: [%s] starting ...", service);
  bool wasRunning = false;
  const int result = Start(service, force, staysOff, &wasRunning);
  if (wasRunning) {
    LOG(LOG_INFO, "teboservice: [%s] is already started.", service);
  } else if (result == 0) {
    begun->emplace_back(service);
  } else {
    LogLineWithRecord(LOG_INFO, Here().file, Here().line, "teboservice: [%s] start failed.", service);
    if (result != -2) ServicecfgLogServAction(service, true, false);
  }
  return result;
}

int FinishStarts(const Names &begun) {
  const Names ended = EndedOf(begun);
  for (const std::string &service : begun) {
    const bool runs = !HasName(ended, service);
    if (runs) TLIBServiceEventEmit(service.c_str(), ACTION_SERVICE_START);
    LOG(LOG_INFO, "teboservice: [%s] %s.", service.c_str(), runs ? "started" : "start failed");
    ServicecfgLogServAction(service.c_str(), true, runs);
  }
  return ended.empty() ? 0 : -1;
}

int ServicecfgPreStartCheck(const char *service, PTLIBSZLIST *required, PTLIBSZLIST *conflicts) {
  const AsRoot root;
  if (INVALID(!service || !required || !*required || !conflicts || !*conflicts)) return -1;
  auto needed = RequirementsOf(service);
  if (!needed) return -1;
  std::erase(*needed, kSystem);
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
  const auto start = [&] {
    Names begun;
    const int result = BeginStart(service, force != 0, &begun);
    return FinishStarts(begun) < 0 ? -1 : result;
  };
  return OutliveCaller(start).value_or(-1);
}

int TLIBServiceStop(const char *service, int force) {
  const AsRoot root;
  if (INVALID(!service)) return -1;
  return OutliveCaller([&] { return StopAndTell(service, force != 0); }).value_or(-1);
}

int TLIBServiceRestart(const char *service) {
  const AsRoot root;
  if (IsNoService(service)) return -1;
  return OutliveCaller([&] { return ActOnEnabled(service, ACTION_SERVICE_RESTART, "restart"); }).value_or(-1);
}

int TLIBServiceReload(const char *service) {
  const AsRoot root;
  if (INVALID(!service)) return -1;
  return OutliveCaller([&] { return ActOnEnabled(service, ACTION_SERVICE_RELOAD, "reload"); }).value_or(-1);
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
