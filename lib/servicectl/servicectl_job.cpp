#include "common/common.h"

#include <signal.h>
#include <tebosdk/servicectl.h>

#include "base/deadline.h"
#include "common/outlive_caller.h"
#include "common/processes.h"
#include "common/services/service_jobs.h"

namespace {

constexpr char kInit[] = "/sbin/initctl";
constexpr int kPatience = 600, kReloadPatience = 10;  // seconds

constexpr std::string_view kStates[] = {"waiting", "starting", "pre-start", "spawned", "post-start",
                                        "running", "pre-stop", "stopping",  "killed",  "post-stop"};

bool IsJobName(const char *job) { return job && *job && !strpbrk(job, "/\n"); }

std::string OverridePath(const char *job) { return Format("/etc/init/%s.override", job); }

// Whether a tool did what it was asked, or had nothing to do. A job's own script would wait for itself.
bool Order(const char *verb, const char *job, std::initializer_list<std::string_view> alsoGood, Place caller = Here()) {
  Arguments order = {kInit, verb, job};
  if (JobAround() == job) order.insert(order.end() - 1, "--no-wait");
  const ToolOutput answer = RunForOutputAndErrors(order, caller);
  return answer.status == 0 || std::any_of(alsoGood.begin(), alsoGood.end(),
                                           [&](std::string_view text) { return answer.text.starts_with(text); });
}

// Waits until a job that has its goal already is there: 1, for the job's own scripts at once; 0 when it has the other goal; -1.
int WaitFor(const char *job, int wantedGoal, int wantedState, int *state, int seconds) {
  const Deadline end(seconds);
  for (bool isFirst = true;; isFirst = false) {
    int goal;
    if (TLIBServicectlStatus(job, &goal, state) < 0) return errno = 0, -1;
    if (goal != wantedGoal) return 0;
    if (*state == wantedState || (isFirst && JobAround() == job)) return 1;
    if (end.IsOver()) return errno = ETIMEDOUT, -1;
    Pause(1'000'000);
  }
}

// These end when they are asked to read their configuration again.
bool MustRestart(std::string_view job) { return job == "miniupnpd" || job == "nslcd"; }

// Two are asked by a signal of their own.
constexpr struct {
  std::string_view job;
  const char *pidFile;
  int signal;
} kSignals[] = {{"httpd-user", "/run/httpd/httpd-user.pid", SIGUSR1}, {"php-fpm", "/run/php-fpm/php-fpm.pid", SIGUSR2}};

int RunScript(const char *job, const char *action) {
  return Run({Format("/usr/tebo/etc/rc.sysv/%s.sh", job), action}) == 0 ? 0 : RECORD(kErrScript);
}

int AskToReread(const char *job) {
  if (MustRestart(job)) return TLIBServicectlRestart(job, SERVICE_JOB_UPSTART);
  if (!IsJobConfigurationSound(job)) return FAIL(kErrCommand, "The configuration of job [%s] has a fault", job);
  const auto *own = std::find_if(std::begin(kSignals), std::end(kSignals), [&](auto &each) { return each.job == job; });
  return own == std::end(kSignals) ? TLIBServicectlJobReload(job) : AskDaemon(own->pidFile, own->signal);
}

int ReloadUpstart(const char *job) {
  if (AskToReread(job) < 0) return -1;
  if (!MustRestart(job) && !EndsOnFaults(job)) return 0;
  LetJobsSettle({job});
  if (TLIBServicectlIsJobRunning(job, SERVICE_JOB_UPSTART)) return 0;
  // There are faults that its own test doesn't see, such as a port that another program has.
  FAIL(kErrJobNotRunning, "job [%s] has ended when it was to read its configuration again", job);
  const KeepRecord record;
  TLIBServicectlJobStart(job);
  return -1;
}

}  // namespace

int TLIBServicectlStatus(const char *job, int *goal, int *state) {
  const AsRoot root;
  if (INVALID(!IsJobName(job) || !goal || !state)) return -1;
  const ToolOutput answer = RunForOutput({kInit, "status", job});
  if (answer.status < 0) return RECORD(kErrOpen);
  const std::string_view line = std::string_view(answer.text).substr(0, answer.text.find('\n'));
  for (const std::string_view word : Split(line)) {  // "sshd start/running, process 36"
    const bool isStart = word.starts_with("start/");
    if (!isStart && !word.starts_with("stop/")) continue;
    const std::string_view text = word.substr(word.find('/') + 1);
    for (size_t i = 0; i < std::size(kStates); i++)
      if (text.starts_with(kStates[i])) {
        *goal = isStart ? SERVICE_GOAL_START : SERVICE_GOAL_STOP;
        *state = static_cast<int>(i);
        return 0;
      }
    break;
  }
  return RECORD(kErrMalformed);
}

int TLIBServicectlJobStart(const char *job) {
  const AsRoot root;
  int state;
  const int there = WaitFor(job, SERVICE_GOAL_START, SERVICE_STATE_RUNNING, &state, kPatience);
  if (there < 0 && errno == ETIMEDOUT) LOG(LOG_ERR, "waiting job [%s] state change to running timeout", job);
  if (there != 0) return there < 0 ? -1 : 0;
  return Order("start", job, {"initctl: Job is already running:"}) ? 0 : -1;
}

int TLIBServicectlJobStop(const char *job) {
  const AsRoot root;
  int state;
  const int there = WaitFor(job, SERVICE_GOAL_STOP, SERVICE_STATE_WAITING, &state, kPatience);
  if (there < 0 && errno == ETIMEDOUT) LOG(LOG_ERR, "waiting job [%s] state change to waitting timeout", job);
  if (there != 0) return there < 0 ? -1 : 0;
  return Order("stop", job, {"initctl: Unknown instance:", "initctl: Job has already been stopped:"}) ? 0 : -1;
}

int TLIBServicectlJobReload(const char *job) {
  const AsRoot root;
  int state;
  const int there = WaitFor(job, SERVICE_GOAL_START, SERVICE_STATE_RUNNING, &state, kReloadPatience);
  if (there < 0 && errno != ETIMEDOUT) return -1;
  if (there < 0) return FAIL(kErrJobNotRunning, "skip reload job %s due to incorrect state %d", job, state);
  if (there == 0) return RECORD(kErrJobNotRunning);
  return Order("reload", job, {"initctl: Job is not running"}) ? 0 : -1;
}

int TLIBServicectlIsJobEnabled(const char *job) {
  const AsRoot root;
  if (INVALID(!IsJobName(job))) return 0;
  return access(OverridePath(job).c_str(), F_OK) != 0;
}

int TLIBServicectlJobDisable(const char *job) {
  const AsRoot root;
  if (INVALID(!IsJobName(job))) return -1;
  const std::string path = OverridePath(job);
  struct stat status;
  if (lstat(path.c_str(), &status) == 0 && S_ISREG(status.st_mode)) return 0;
  const int code = ReplaceFile(path, "manual\n", 0644, Links::kReplace);  // also the link of a pause
  return code ? RECORD(code) : 0;
}

int TLIBServicectlJobEnable(const char *job) {
  const AsRoot root;
  if (INVALID(!IsJobName(job))) return -1;
  return unlink(OverridePath(job).c_str()) == 0 || errno == ENOENT ? 0 : RECORD(kErrUnlink);
}

int TLIBServicectlIsJobRunning(const char *job, int type) {
  const AsRoot root;
  if (INVALID(!IsJobName(job) || (type != SERVICE_JOB_UPSTART && type != SERVICE_JOB_SYSV))) return 0;
  if (type == SERVICE_JOB_SYSV) return RunScript(job, "status") == 0;
  int goal, state;
  return TLIBServicectlStatus(job, &goal, &state) == 0 && goal == SERVICE_GOAL_START && state == SERVICE_STATE_RUNNING;
}

int TLIBServicectlStart(const char *job, int type) {
  const AsRoot root;
  if (INVALID(!IsJobName(job) || (type != SERVICE_JOB_UPSTART && type != SERVICE_JOB_SYSV))) return -1;
  if (type == SERVICE_JOB_SYSV) return RunScript(job, "start");
  return TLIBServicectlJobStart(job) < 0 ? -1 : TLIBServicectlJobEnable(job);
}

int TLIBServicectlStop(const char *job, int type) {
  const AsRoot root;
  if (INVALID(!IsJobName(job) || (type != SERVICE_JOB_UPSTART && type != SERVICE_JOB_SYSV))) return -1;
  const auto stop = [=] {
    if (type == SERVICE_JOB_SYSV) return RunScript(job, "stop");
    return TLIBServicectlJobStop(job) < 0 ? -1 : TLIBServicectlJobDisable(job);
  };
  return OutliveCaller(stop).value_or(-1);
}

int TLIBServicectlRestart(const char *job, int type) {
  const AsRoot root;
  if (INVALID(!IsJobName(job) || (type != SERVICE_JOB_UPSTART && type != SERVICE_JOB_SYSV))) return -1;
  const auto restart = [=]() -> int {
    if (type == SERVICE_JOB_SYSV) return RunScript(job, "restart");
    if (!IsJobConfigurationSound(job)) return FAIL(kErrCommand, "The configuration of job [%s] has a fault", job);
    return TLIBServicectlJobStop(job) < 0 ? -1 : TLIBServicectlStart(job, type);
  };
  return OutliveCaller(restart).value_or(-1);
}

int TLIBServicectlReload(const char *job, int type) {
  const AsRoot root;
  if (INVALID(!IsJobName(job) || (type != SERVICE_JOB_UPSTART && type != SERVICE_JOB_SYSV))) return -1;
  const auto reload = [=] { return type == SERVICE_JOB_SYSV ? RunScript(job, "reload") : ReloadUpstart(job); };
  return OutliveCaller(reload).value_or(-1);
}

int TLIBServicectlReloadConfig() {
  const AsRoot root;
  return Run({kInit, "reload-configuration"});
}

int TLIBServicectlExecWrapper(const char *path, const char *action) {
  const AsRoot root;
  if (INVALID(!path)) return -1;
  Arguments command = {kInit, "start", "exec-wrapper", std::string("SERVICE=") + path};
  if (action && *action) command.push_back(std::string("ACTION=") + action);
  return Run(command) == 0 ? 0 : RECORD(kErrScript);
}
