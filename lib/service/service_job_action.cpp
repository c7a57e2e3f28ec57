// One action for one service: by the hook that its configuration names, or by its jobs.
#include "common/common.h"

#include <tebosdk/servicectl.h>

#include "common/outlive_caller.h"
#include "common/services/service_jobs.h"
#include "service/service_internal.h"

namespace {

constexpr const char *kWords[] = {"start", "stop", "restart", "reload", "stop"};
constexpr const char *kHooks[] = {"start_hook", "stop_hook", "restart_hook", "reload_hook", "stop_hook"};

constexpr char kRestartedJobs[] = "hup-replace-by-restart-job";

bool Stops(int action) { return action == ACTION_SERVICE_STOP || action == ACTION_SERVICE_PAUSE; }

// Jobs for which another order is to be given; the framework's settings name them.
Names SpecialJobs(const char *setting) {
  const StringList jobs;
  PTLIBSZLIST list = jobs.get;
  const KeepRecord record;
  return TLIBServiceGlobalSettingGet(setting, nullptr, &list) < 0 ? Names() : TakeNames(list);
}

// One that was paused since what it requires is off doesn't run without that after a restart either.
bool ComesBack(const std::string &paused) {
  const auto isOff = [](const std::string &name) {
    const auto config = name == kSystem ? std::nullopt : ReadServiceConfig(name);
    return config && config->RunKey() == TLIB_SERVICE_RUNKEY_DISABLE;
  };
  const Names required = RequirementsOf(paused).value_or(Names());
  return std::none_of(required.begin(), required.end(), isOff);
}

// How many services use a job that are on, or may be: one that can't be read counts. And whether a paused one does that is
// to come back with the system.
int Users(const std::string &job, bool *isPaused = nullptr) {
  const auto services = ReadServiceConfigs();
  if (!services) return -1;
  const KeepRecord record;
  int users = 0;
  for (const ServiceConfig &each : *services) {
    if (!HasName(each.List(TLIB_SERVICECFG_UPSTART), job)) continue;
    const int runKey = each.RunKey();
    users += runKey == TLIB_SERVICE_RUNKEY_ENABLE || runKey == 0;
    if (isPaused && runKey == TLIB_SERVICE_RUNKEY_PAUSE && !*isPaused) *isPaused = ComesBack(each.name);
  }
  return users;
}

// Keeps a job that no service uses from starting with the system: only until then, when a paused one is to come back.
int KeepOff(const std::string &job, bool isPaused) {
  return (isPaused ? DisableJobUntilRestart : TLIBServicectlJobDisable)(job.c_str());
}

// A job that a service uses which is on goes on, or begins anew where the settings say so.
int StopJobs(const Names &jobs, bool stopOnError = true) {
  const JobLocks locks(jobs);
  if (!locks) return -1;
  int failed = 0;
  const Names brandNew = SpecialJobs("brand-new-start-stop-job");
  for (const std::string &job : jobs) {
    const char *name = job.c_str();
    bool isPaused = false;
    const int users = Users(job, &isPaused);
    if (users < 0) return -1;
    if (users > 0 && !HasName(brandNew, job)) continue;
    // Kept off first: the system may start anew before the job has ended.
    int result = users > 0 ? TLIBServicectlRestart(name, SERVICE_JOB_UPSTART) : KeepOff(job, isPaused);
    if (users == 0 && TLIBServicectlJobStop(name) < 0) result = -1;
    if (result == 0) continue;
    failed = FAILED_BY("Failed to %s job [%s]", users > 0 ? "restart" : "stop", name);
    if (stopOnError) return -1;
  }
  return failed;
}

// A job's own script may find that its service can't run now, and pause or stop it, or one that needs it.
int StartJobs(const Names &jobs, bool stopOnError) {
  const JobLocks locks(jobs);
  if (!locks) return -1;
  int result = 0;
  const Names brandNew = SpecialJobs("brand-new-start-stop-job");
  Names used = jobs;
  std::erase_if(used, [](const std::string &job) { return Users(job) <= 0; });
  for (const bool isNew : {false, true})
    for (const std::string &job : jobs) {
      if (HasName(brandNew, job) != isNew) continue;
      const auto isUnwanted = [&] { return HasName(used, job) && Users(job) == 0; };
      const bool begins = !isUnwanted();
      const auto start = isNew ? TLIBServicectlRestart : TLIBServicectlStart;
      const bool runs = begins && start(job.c_str(), SERVICE_JOB_UPSTART) == 0;
      if (runs && !isUnwanted()) continue;
      if (runs) StopJobs({job});
      if (runs || !begins) RECORD(kErrJobNotRunning);
      result = FAILED_BY("Failed to %s job [%s]", isNew ? "restart" : "start", job.c_str());
      if (stopOnError) return -1;
    }
  return result;
}

// What runs isn't stopped when it couldn't start again, and starts with the system also when we end here. When one can't
// be stopped, those before it run again all the same.
int RestartJobs(Names jobs, bool stopOnError) {
  const JobLocks locks(jobs);
  if (!locks) return -1;
  int result = 0;
  std::erase_if(jobs, [&](const std::string &job) {
    if (IsJobConfigurationSound(job)) return false;
    result = FAIL(kErrCommand, "The configuration of job [%s] has a fault", job.c_str());
    return true;
  });
  if (result < 0 && stopOnError) return -1;
  for (const std::string &job : jobs)
    if (TLIBServicectlJobStop(job.c_str()) < 0) {
      result = FAILED_BY("Failed to stop job [%s]", job.c_str());
      if (stopOnError) break;
    }
  return StartJobs(jobs, false) < 0 ? -1 : result;
}

int ReloadJobs(const Names &jobs, bool stopOnError) {
  int result = 0;
  const Names restarted = SpecialJobs(kRestartedJobs);
  Names left;
  for (const std::string &job : jobs) {
    if (HasName(restarted, job)) {
      left.push_back(job);
    } else if (TLIBServicectlReload(job.c_str(), SERVICE_JOB_UPSTART) < 0) {
      result = FAILED_BY("Failed to reload job [%s]", job.c_str());
      if (stopOnError) return -1;
    }
  }
  if (left.empty()) return result;
  if (RestartJobs(left, false) < 0) return -1;
  LetJobsSettle(left);
  for (const std::string &job : left)
    if (!TLIBServicectlIsJobRunning(job.c_str(), SERVICE_JOB_UPSTART) && !IsTask(job))
      result = FAIL(kErrJobNotRunning, "job [%s] has ended at once", job.c_str());
  return result;
}

// Keeps the jobs of a service from starting with the system, unless another service needs them; or no longer.
int SetOverrides(const ServiceConfig &config, bool isOff) {
  const Names jobs = config.List(TLIB_SERVICECFG_UPSTART);
  const JobLocks locks(jobs);
  if (!locks) return -1;
  int result = 0;
  for (const std::string &job : jobs) {
    bool isPaused = false;
    const int users = isOff ? Users(job, &isPaused) : 0;
    if (users > 0) continue;
    if (users < 0 || (isOff ? KeepOff(job, isPaused) : TLIBServicectlJobEnable(job.c_str())) < 0)
      result = FAILED_BY("Failed to %s override file for job [%s]", isOff ? "set" : "remove", job.c_str());
  }
  return result;
}

int RunHook(const std::string &hook, int action) {
  const char *word = kWords[action];
  return Run({hook, word}) == 0 ? 0 : FAIL(kErrCommand, "Failed to exec [%s] [%s]", hook.c_str(), word);
}

constexpr int kOvertaken = 1;  // another caller has decided otherwise

// Whether that is so: 1, 0 or -1.
int IsOvertaken(const std::string &service, int action) {
  const auto config = ReadServiceConfig(service);
  const int runKey = config ? config->RunKey() : 0;
  return runKey == 0 ? -1 : (runKey == TLIB_SERVICE_RUNKEY_ENABLE) == Stops(action);
}

// The hooks of a service run one after the other, and nobody acts on its jobs meanwhile. One that hangs, or acts on its own
// service, holds the next one up for a moment only.
class HookTurn {
 public:
  explicit HookTurn(const ServiceConfig &service)
      : around_(HooksAround(service.name)),
        others_(Format("/run/teboservice.%s.beside", service.name.c_str())),
        lock_(Format("/run/teboservice.%s.hook", service.name.c_str()),
              isInside_ || HasName(service.List(TLIB_SERVICECFG_UPSTART), JobAround()) ? 0 : 60) {
    if (lock_.Code())
      Open(others_.c_str(), O_WRONLY | O_CREAT | O_NOFOLLOW);
    else
      unlink(others_.c_str());
  }
  // Whether somebody hasn't waited for the other one, who may have had the last word so.
  bool HadOthersBeside() const { return lock_.Code() || access(others_.c_str(), F_OK) == 0; }

  int Run(const std::string &service, const std::string &hook, int action) const {
    setenv(kInside, Format("%s%d:%s/", around_.c_str(), getpid(), service.c_str()).c_str(), 1);
    const int result = RunHook(hook, action);
    setenv(kInside, around_.c_str(), 1);
    return result;
  }

 private:
  // What a hook starts finds here in whose hooks it is: "process:service/", where that process waits for the hook's end.
  static constexpr char kInside[] = "TEBOSERVICE_HOOK";

  // Those that are still at work: a daemon that a hook has left running is in none.
  std::string HooksAround(const std::string &service) {
    std::string hooks;
    const char *const all = getenv(kInside);
    for (const std::string_view each : Split(std::string_view(all ? all : ""), "/")) {
      const size_t colon = std::min(each.find(':'), each.size());
      const auto waiting = ParseNumber<pid_t>(each.substr(0, colon));
      if (!waiting || access(Format("/proc/%d/exe", *waiting).c_str(), F_OK) != 0) continue;
      hooks.append(each) += '/';
      isInside_ |= each.substr(colon) == ":" + service;
    }
    return hooks;
  }

  bool isInside_ = false;
  std::string around_, others_;
  ChangeLock lock_;
};

}  // namespace

JobLocks::JobLocks(Names jobs, Place caller) {
  constexpr int kPatience = 600,
                kMoment = 5;  // seconds; as for a job that stops, and for who may have to wait for himself
  const std::string around = JobAround();
  std::sort(jobs.begin(), jobs.end());
  for (const std::string &job : jobs) {
    const int patience = around.empty() ? kPatience : job == around ? 0 : kMoment;
    const int code = locks_.emplace_back(Format("/run/teboservice.%s", job.c_str()), patience).Code();
    if (!code || (!around.empty() && code == kErrLock)) continue;
    FAIL_AT(caller, code, "Failed to lock job [%s], errno=%m", job.c_str());
    isHeld_ = false;
    return;
  }
}

int ServiceRunHookByAction(const char *hook, int action) {
  const AsRoot root;
  if (INVALID(!hook || action < 0 || action >= static_cast<int>(std::size(kWords)))) return -1;
  return RunHook(hook, action);
}

int ServiceSetOverride(const char *service, int off) {
  const AsRoot root;
  if (INVALID(!service)) return -1;
  const auto config = ReadServiceConfig(service);
  return config ? SetOverrides(*config, off == 1) : -1;
}

static int ActOnJobs(const char *service, int action, bool asDecided);

// Runs the hook that a service has for an action. 0, -1 or, only with `asDecided`, kOvertaken: what the hook did then is no
// longer wanted, and doesn't stay.
static int ActByHook(const ServiceConfig &config, int action, bool asDecided) {
  {
    const HookTurn turn(config);
    const int overtaken = asDecided ? IsOvertaken(config.name, action) : 0;
    if (overtaken > 0) return kOvertaken;
    if (overtaken < 0 && !Stops(action)) return -1;
    int result = Stops(action) ? SetOverrides(config, true) : 0;  // when that fails it stops all the same
    if (turn.Run(config.name, config.Text(kHooks[action]), action) < 0) result = -1;
    if (!asDecided || IsOvertaken(config.name, action) <= 0)
      return result == 0 && action == ACTION_SERVICE_START ? SetOverrides(config, false) : result;
    if (!turn.HadOthersBeside()) return kOvertaken;  // the other one's turn comes now
  }
  ActOnJobs(config.name.c_str(), Stops(action) ? ACTION_SERVICE_START : ACTION_SERVICE_STOP, true);
  return kOvertaken;
}

// Nothing starts for a service that was on when its caller began, and isn't any more.
static int ActOnJobs(const char *service, int action, bool asDecided) {
  const auto config = ReadServiceConfig(service);
  if (!config) return FAILED_BY("Failed to get action hook for service [%s]", service);
  const bool mustBeOn = !Stops(action) && (asDecided || config->RunKey() == TLIB_SERVICE_RUNKEY_ENABLE);
  const auto fail = [=] { return FAIL(kErrJobNotRunning, "teboservice: [%s] was switched off meanwhile", service); };
  if (!config->Text(kHooks[action]).empty()) {
    const int result = ActByHook(*config, action, asDecided || mustBeOn);
    return result != kOvertaken ? result : mustBeOn ? fail() : 0;
  }
  const HookTurn turn(*config);
  const Names jobs = config->List(TLIB_SERVICECFG_UPSTART);
  const JobLocks locks(jobs);
  if (!locks) return -1;
  const auto now = mustBeOn ? ReadServiceConfig(service) : std::nullopt;
  if (mustBeOn && (!now || now->RunKey() != TLIB_SERVICE_RUNKEY_ENABLE)) return now ? fail() : -1;
  const int result = action == ACTION_SERVICE_START     ? StartJobs(jobs, true)
                     : action == ACTION_SERVICE_RESTART ? RestartJobs(jobs, true)
                     : action == ACTION_SERVICE_RELOAD  ? ReloadJobs(jobs, true)
                                                        : StopJobs(jobs);
  return result < 0 ? FAILED_BY("teboservice: failed to %s the jobs of [%s]", kWords[action], service) : 0;
}

int ServiceInitJobAction(const char *service, int action) {
  const AsRoot root;
  if (INVALID(!service || action < 0 || action >= static_cast<int>(std::size(kWords)))) return -1;
  return OutliveCaller([&] { return ActOnJobs(service, action, false); }).value_or(-1);
}

int ActAsDecided(const char *service, int action) {
  const AsRoot root;
  return OutliveCaller([&] { return ActOnJobs(service, action, true); }).value_or(-1);
}

int ServicecfgInitJobStart(PTLIBSZLIST jobs, int stopOnError) {
  const AsRoot root;
  if (INVALID(!jobs)) return -1;
  return OutliveCaller([&] { return StartJobs(TakeNames(jobs), stopOnError != 0); }).value_or(-1);
}

int ServicecfgInitJobStop(PTLIBSZLIST jobs, int stopOnError) {
  const AsRoot root;
  if (INVALID(!jobs)) return -1;
  return OutliveCaller([&] { return StopJobs(TakeNames(jobs), stopOnError != 0); }).value_or(-1);
}

int ServicecfgInitJobRestart(PTLIBSZLIST jobs, int stopOnError) {
  const AsRoot root;
  if (INVALID(!jobs)) return -1;
  return OutliveCaller([&] { return RestartJobs(TakeNames(jobs), stopOnError != 0); }).value_or(-1);
}

int ServicecfgInitJobReload(PTLIBSZLIST jobs, int stopOnError) {
  const AsRoot root;
  if (INVALID(!jobs)) return -1;
  const int result = OutliveCaller([&] { return ReloadJobs(TakeNames(jobs), stopOnError != 0); }).value_or(-1);
  const Names restarted = SpecialJobs(kRestartedJobs);
  for (int i = jobs->count - 1; i >= 0; i--)
    if (!HasName(restarted, jobs->items[i])) TLIBCSzListRemove(jobs, i);
  return result;
}

int StopUnusedJobs(const ServiceConfig &config) {
  Names running;
  for (const std::string &job : config.List(TLIB_SERVICECFG_UPSTART))
    if (TLIBServicectlIsJobRunning(job.c_str(), SERVICE_JOB_UPSTART)) running.push_back(job);
  if (config.Text("stop_hook").empty()) return StopJobs(running);
  // The system has started them anew, as an earlier stop couldn't keep them off.
  const bool isBack = std::any_of(running.begin(), running.end(), [](const std::string &job) {
    return TLIBServicectlIsJobEnabled(job.c_str()) && Users(job) == 0;
  });
  return isBack ? ActAsDecided(config.name.c_str(), ACTION_SERVICE_STOP) : 0;
}

int TLIBServiceInitJobRefCount(const char *job, int category) {
  const AsRoot root;
  if (INVALID(!job || category != TLIB_SERVICECFG_UPSTART)) return -1;
  return Users(job);
}

int TLIBServiceBrandNewStartStopJobQuery(PTLIBSZLIST jobs, PTLIBSZLIST *brandNew) {
  if (INVALID(!jobs) || INVALID(!brandNew) || INVALID(!*brandNew)) return -1;
  if (jobs->count == 0) return 0;
  const StringList setting;
  PTLIBSZLIST list = setting.get;
  if (TLIBServiceGlobalSettingGet("brand-new-start-stop-job", nullptr, &list) < 0) return -1;
  int found = 0;
  for (const std::string &job : TakeNames(list)) {
    if (TLIBCSzListFind(jobs, job.c_str()) < 0) continue;
    if (TLIBCSzListPush(brandNew, job.c_str()) < 0) return -1;
    found++;
  }
  return found;
}

static int ActOnTypes(int types, int action) {
  const StringList services;
  PTLIBSZLIST list = services.get;
  if (TLIBServiceListByType(types, &list) < 0) return -1;
  int result = 0;
  Names jobs;  // one may serve two services
  Names enabled;
  for (const std::string &name : TakeNames(list)) {
    const auto config = ReadServiceConfig(name);
    if (!config) {
      result = -1;
      continue;
    }
    if (config->RunKey() != TLIB_SERVICE_RUNKEY_ENABLE) continue;
    LOG(LOG_INFO, "teboservice: service [%s] %s", name.c_str(), kWords[action]);
    enabled.push_back(name);
    const bool hasHook = !config->Text(kHooks[action]).empty();
    if (hasHook && ActByHook(*config, action, true) < 0) result = -1;
    for (const std::string &job : hasHook ? Names() : config->List(TLIB_SERVICECFG_UPSTART))
      if (!HasName(jobs, job)) jobs.push_back(job);
  }
  const auto act = [&] {
    const JobLocks locks(jobs);
    if (!locks) return -1;
    std::erase_if(jobs, [](const std::string &job) { return Users(job) == 0; });  // switched off meanwhile
    return action == ACTION_SERVICE_RESTART ? RestartJobs(jobs, false) : ReloadJobs(jobs, false);
  };
  if (act() < 0) result = FAILED_BY("Failed to %s service.", kWords[action]);
  std::erase_if(enabled, [](const std::string &service) {
    const auto now = ReadServiceConfig(service);
    return now && now->RunKey() != TLIB_SERVICE_RUNKEY_ENABLE;
  });
  return action == ACTION_SERVICE_RESTART && !EndedOf(enabled).empty() ? -1 : result;
}

int ServicecfgTypeAction(int types, int action) {
  const AsRoot root;
  if (INVALID(types == 0 || (action != ACTION_SERVICE_RESTART && action != ACTION_SERVICE_RELOAD))) return -1;
  return OutliveCaller([&] { return ActOnTypes(types, action); }).value_or(-1);
}

int TLIBServiceTypeRestart(int types) { return ServicecfgTypeAction(types, ACTION_SERVICE_RESTART); }
int TLIBServiceTypeReload(int types) { return ServicecfgTypeAction(types, ACTION_SERVICE_RELOAD); }
