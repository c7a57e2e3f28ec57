#include "common/common.h"

#include "service/service_internal.h"

namespace {

// The chain of services that led here keeps two that require each other from going round for ever.
int Start(const std::string &service, std::vector<std::string> &chain) {
  if (std::find(chain.begin(), chain.end(), service) != chain.end())
    return FAIL(kErrServiceLoop, "teboservice: [%s] requires itself", service.c_str());
  const ServiceConfig config = ReadServiceConfig(service);
  if (!config.runKey) return FAIL(kErrOpen, "teboservice: [%s] has no configuration", service.c_str());
  if (!config.reasons.empty())
    return FAIL(kErrNotReady, "teboservice: [%s] is paused for [%s]", service.c_str(), config.reasons[0].c_str());
  chain.push_back(service);
  for (const std::string &required : config.required)
    if (Start(required, chain) < 0) return -1;
  chain.pop_back();
  return SetServiceGoal(config, "start") < 0 ? -1 : TLIBServicecfgRunKeySet(service.c_str(), SERVICE_ON);
}

}  // namespace

int TLIBServiceIsEnabled(const char *service) {
  if (INVALID(!service)) return 0;
  const int runKey = ReadServiceConfig(service).runKey;
  return runKey == SERVICE_ON || runKey == SERVICE_PAUSED;
}

int TLIBServiceStart(const char *service, int) {
  if (INVALID(!service)) return -1;
  std::vector<std::string> chain;
  if (Start(service, chain) == 0) return 0;
  if (TLIBCErrGet() != kErrNotReady) return -1;
  const KeepRecord keep;  // it starts as soon as what it needs is there
  return TLIBServicecfgRunKeySet(service, SERVICE_PAUSED) < 0 ? -1 : -2;
}

int TLIBServiceStop(const char *service, int) {
  if (INVALID(!service)) return -1;
  const ServiceConfig config = ReadServiceConfig(service);
  if (!TLIBServiceIsEnabled(service)) return 0;
  return TLIBServicecfgRunKeySet(service, SERVICE_OFF) < 0 ? -1 : StopServiceJobs(config);
}

int TLIBServiceRestart(const char *service) {
  if (INVALID(!service)) return -1;
  const ServiceConfig config = ReadServiceConfig(service);
  if (config.runKey != SERVICE_ON) return 0;
  return SetServiceGoal(config, "stop") == 0 ? SetServiceGoal(config, "start") : -1;
}
