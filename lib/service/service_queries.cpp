#include "common/common.h"

#include <tebosdk/servicectl.h>

#include "common/services/service_jobs.h"
#include "common/time_limit.h"
#include "service/service_internal.h"

namespace {

bool IsYes(const ServiceConfig &config, const char *key) { return config.Text(key) == "yes"; }

bool HasFlag(const char *service, const char *key, Place caller = Here()) {
  if (!service) return LogInvalid("((void *)0) != szService", caller.file, caller.line), false;
  const auto config = ReadServiceConfig(service, caller);
  return config && IsYes(*config, key);
}

// One that holds unless the configuration says "no".
bool HasFlagUnless(const char *service, const char *key, Place caller = Here()) {
  if (!service) return LogInvalid("((void *)0) != szService", caller.file, caller.line), false;
  const auto config = ReadServiceConfig(service, caller);
  return !config || config->Text(key) != "no";
}

int TypesOf(const ServiceConfig &config) {
  return (IsYes(config, "ip_sensitive") ? SERVICE_TYPE_IP_SENSITIVE : 0) |
         (IsYes(config, "mtu_sensitive") ? SERVICE_TYPE_MTU_SENSITIVE : 0) |
         (IsYes(config, "hostname_sensitive") ? SERVICE_TYPE_HOSTNAME_SENSITIVE : 0) |
         (IsYes(config, "is_file_protocol") ? SERVICE_TYPE_FILE_PROTOCOL : 0) |
         (config.Text("is_application") == "no" ? 0 : SERVICE_TYPE_APPLICATION);
}

// How many services have the type; those that the list lacks are added to it.
int ListSensitive(PTLIBSZLIST *services, int type) {
  const auto all = ReadServiceConfigs();
  if (!all) return -1;
  Names names;
  for (const ServiceConfig &each : *all)
    if (TypesOf(each) & type) names.push_back(each.name);
  return GiveNames(names, services) < 0 ? -1 : static_cast<int>(names.size());
}

}  // namespace

// Without the jobs that run, the init daemon is asked.
static bool IsJobRunning(const std::string &job, const std::optional<Names> &running) {
  return running ? HasName(*running, job) : TLIBServicectlIsJobRunning(job.c_str(), SERVICE_JOB_UPSTART);
}

static int Runs(const ServiceConfig &config, const std::optional<Names> &running) {
  const std::string hook = config.Text("status_hook");
  if (!hook.empty() && Run(WithinSeconds(60, {hook, "status"})) != 0) return 0;
  for (const std::string &job : config.List(TLIB_SERVICECFG_UPSTART))
    if (hook.empty() ? !IsJobRunning(job, running) : !TLIBServicectlIsJobEnabled(job.c_str())) return 0;
  for (const int category : {TLIB_SERVICECFG_VOLUME, TLIB_SERVICECFG_SHARE})
    for (const std::string &resource : config.List(category))
      if (!TLIBServiceResourceCheck(category, resource.c_str())) return 0;
  return 1;
}

bool HasComeUp(const ServiceConfig &config, const std::optional<Names> &running) {
  const std::string hook = config.Text("status_hook");
  if (!hook.empty()) return Run(WithinSeconds(60, {hook, "status"})) == 0;  // others wait for the locks of its jobs
  if (!config.Text("start_hook").empty()) return true;                      // it has said so, and nobody else can tell
  const Names jobs = config.List(TLIB_SERVICECFG_UPSTART);
  return std::all_of(jobs.begin(), jobs.end(),
                     [&](const std::string &job) { return IsJobRunning(job, running) || IsTask(job); });
}

Names EndedOf(const Names &started, Place caller) {
  if (started.empty()) return {};
  Names jobs, ended;
  for (const std::string &service : started) {
    const auto config = ReadServiceConfig(service, caller);
    const Names own = config ? config->List(TLIB_SERVICECFG_UPSTART) : Names();
    jobs.insert(jobs.end(), own.begin(), own.end());
  }
  LetJobsSettle(jobs);
  const JobLocks locks(jobs);  // another service's restart of a job is no end
  const auto running = started.size() > 1 ? RunningJobs() : std::nullopt;
  for (const std::string &service : started) {
    const auto config = ReadServiceConfig(service, caller);
    if (config && config->RunKey() == TLIB_SERVICE_RUNKEY_ENABLE && HasComeUp(*config, running)) continue;
    FAIL_AT(caller, kErrJobNotRunning, "teboservice: [%s] has ended at once", service.c_str());
    ended.push_back(service);
  }
  return ended;
}

int StatusOf(const std::string &service, const std::optional<Names> &running, Place caller) {
  const auto config = ReadServiceConfig(service, caller);
  if (!config) return -1;
  switch (config->RunKey()) {
    case TLIB_SERVICE_RUNKEY_ENABLE:
      return Runs(*config, running) ? SERVICE_STATUS_RUNNING : SERVICE_STATUS_STOPPED;
    case TLIB_SERVICE_RUNKEY_DISABLE:
      return SERVICE_STATUS_DISABLED;
    case TLIB_SERVICE_RUNKEY_PAUSE:
      return SERVICE_STATUS_PAUSED;
    default:
      return -1;
  }
}

int TLIBServiceCheckStatus(const char *service) {
  const AsRoot root;
  if (INVALID(!service)) return -1;
  const auto config = ReadServiceConfig(service);
  return config ? Runs(*config, std::nullopt) : -1;
}

int TLIBServiceStatusGet(const char *service, int *status) {
  const AsRoot root;
  if (INVALID(!service || !status)) return -1;
  const int found = StatusOf(service, std::nullopt);
  if (found < 0) return -1;
  *status = found;
  return 0;
}

int TLIBServiceIsEnabled(const char *service) {
  int runKey;
  return !INVALID(!service) && TLIBServicecfgRunKeyGet(service, &runKey) == 0 && runKey != TLIB_SERVICE_RUNKEY_DISABLE;
}

int TLIBServiceIsRunning(const char *service) {
  int status;
  return !INVALID(!service) && TLIBServiceStatusGet(service, &status) == 0 && status == SERVICE_STATUS_RUNNING;
}

int TLIBServiceIsIPSensitive(const char *service) {
  const AsRoot root;
  return HasFlag(service, "ip_sensitive");
}
int TLIBServiceIsMTUSensitive(const char *service) {
  const AsRoot root;
  return HasFlag(service, "mtu_sensitive");
}
int TLIBServiceIsHostnameSensitive(const char *service) {
  const AsRoot root;
  return HasFlag(service, "hostname_sensitive");
}
int TLIBServiceIsFileProtocol(const char *service) {
  const AsRoot root;
  return HasFlag(service, "is_file_protocol");
}
int TLIBServiceIsSetStopOnBootup(const char *service) {
  const AsRoot root;
  return HasFlag(service, "set_stop_on_bootup");
}
int TLIBServiceSkipBootupCheck(const char *service) {
  const AsRoot root;
  return HasFlag(service, "skip_bootup_check");
}
int TLIBServiceIsUserControllable(const char *service) {
  const AsRoot root;
  return HasFlagUnless(service, "user_controllable");
}
int TLIBServiceSupportOneClickEnable(const char *service) {
  const AsRoot root;
  return HasFlagUnless(service, "support_one_click_enable");
}
int TLIBServiceIsApp(const char *service) {
  const AsRoot root;
  return HasFlagUnless(service, "is_application");
}

int TLIBServiceIsSupport(const char *service) {
  const AsRoot root;
  if (INVALID(!service)) return 0;
  const auto config = ReadServiceConfig(service);
  const std::string key = config ? config->Text("support_key") : "";
  return key.empty() || TLIBCSupportGet(key.c_str());
}

int TLIBServiceIPSensitiveList(PTLIBSZLIST *services) {
  const AsRoot root;
  return INVALID(!services) || INVALID(!*services) ? -1 : ListSensitive(services, SERVICE_TYPE_IP_SENSITIVE);
}
int TLIBServiceMTUSensitiveList(PTLIBSZLIST *services) {
  const AsRoot root;
  return INVALID(!services) || INVALID(!*services) ? -1 : ListSensitive(services, SERVICE_TYPE_MTU_SENSITIVE);
}
int TLIBServiceHostnameSensitiveList(PTLIBSZLIST *services) {
  const AsRoot root;
  return INVALID(!services) || INVALID(!*services) ? -1 : ListSensitive(services, SERVICE_TYPE_HOSTNAME_SENSITIVE);
}

int TLIBServiceListByType(int types, PTLIBSZLIST *services) {
  const AsRoot root;
  if (INVALID(!services) || INVALID(!*services)) return -1;
  const auto all = ReadServiceConfigs();
  if (!all) return -1;
  for (const ServiceConfig &each : *all)
    if (TypesOf(each) & types && TLIBCSzListPush(services, each.name.c_str()) < 0) return -1;
  return (*services)->count;
}
