#include "common/common.h"

#include <tebosdk/service.h>

#include "service/service_internal.h"

namespace {

bool IsEnabled(const ServiceConfig &config) { return config.autoStart == "yes" || config.autoStart == "pause"; }

// The chain of services that led here keeps two that require each other from going round for ever.
int Start(const std::string &service, std::vector<std::string> &chain) {
  if (std::find(chain.begin(), chain.end(), service) != chain.end())
    return FAIL(kErrServiceLoop, "teboservice: [%s] requires itself", service.c_str());
  const ServiceConfig config = ReadServiceConfig(service);
  if (!config.known) return FAIL(kErrOpen, "teboservice: [%s] has no configuration", service.c_str());
  chain.push_back(service);
  for (const std::string &required : config.required)
    if (Start(required, chain) < 0) return -1;
  chain.pop_back();
  return SetServiceGoal(config, "start") < 0 ? -1 : WriteAutoStart(service, "yes");
}

}  // namespace

// The init daemon refuses a job the goal that it has.
int SetServiceGoal(const ServiceConfig &config, const char *goal) {
  constexpr char kInit[] = "/sbin/initctl";
  for (const std::string &job : config.jobs) {
    const std::string status = RunForOutput({kInit, "status", job}).text;  // "smbd start/running, process 9"
    if (status.find(Format(" %s/", goal)) == std::string::npos && Run({kInit, goal, job}) != 0)
      return FAIL(kErrCommand, "Failed to %s job [%s]", goal, job.c_str());
  }
  return 0;
}

int TLIBServiceIsEnabled(const char *service) { return !INVALID(!service) && IsEnabled(ReadServiceConfig(service)); }

int TLIBServiceStart(const char *service, int) {
  if (INVALID(!service)) return -1;
  std::vector<std::string> chain;
  return Start(service, chain);
}

int TLIBServiceStop(const char *service, int) {
  if (INVALID(!service)) return -1;
  const ServiceConfig config = ReadServiceConfig(service);
  if (!IsEnabled(config)) return 0;
  return WriteAutoStart(service, "no") < 0 ? -1 : SetServiceGoal(config, "stop");
}

int TLIBServiceRestart(const char *service) {
  if (INVALID(!service)) return -1;
  const ServiceConfig config = ReadServiceConfig(service);
  if (config.autoStart != "yes") return 0;
  return SetServiceGoal(config, "stop") == 0 ? SetServiceGoal(config, "start") : -1;
}
