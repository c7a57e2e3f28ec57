#include "common/common.h"

#include "service/service_internal.h"

int TLIBServicePause(const char *service) {
  if (INVALID(!service)) return -1;
  const ServiceConfig config = ReadServiceConfig(service);
  if (!config.runKey) return FAIL(kErrOpen, "teboservice: [%s] has no configuration", service);
  if (config.runKey != SERVICE_ON) return 0;
  std::vector<std::string> names = DependantsOf(service);
  names.emplace_back(service);
  for (const std::string &name : names) {
    const ServiceConfig each = ReadServiceConfig(name);
    if (each.runKey != SERVICE_ON) continue;
    if (TLIBServicecfgRunKeySet(name.c_str(), SERVICE_PAUSED) < 0 || StopServiceJobs(each) < 0)
      return FAILED_BY("teboservice: [%s] pause failed", service);
  }
  LOG(LOG_INFO, "teboservice: [%s] paused.", service);
  return 0;
}

int TLIBServiceResume(const char *service) {
  if (INVALID(!service)) return -1;
  if (ReadServiceConfig(service).runKey != SERVICE_PAUSED) return 0;
  std::vector<std::string> names = DependantsOf(service);
  names.emplace_back(service);
  int result = 0;
  for (auto name = names.rbegin(); name != names.rend(); ++name) {
    constexpr int kStillPaused = -2;
    if (ReadServiceConfig(*name).runKey != SERVICE_PAUSED) continue;
    const int started = TLIBServiceStart(name->c_str(), 0);
    if (started < 0 && started != kStillPaused) result = FAILED_BY("teboservice: [%s] resume failed", name->c_str());
  }
  return result;
}

int TLIBServicePauseByReason(const char *service, const char *reason) {
  if (INVALID(!service) || INVALID(!reason)) return -1;
  if (!ReadServiceConfig(service).runKey) return FAIL(kErrOpen, "teboservice: [%s] has no configuration", service);
  LOG(LOG_INFO, "teboservice: pause [%s] by reason [%s] ...", service, reason);
  return ChangePauseReasons(service, reason, true) ? TLIBServicePause(service) : -1;
}

int TLIBServiceResumeByReason(const char *service, const char *reason) {
  if (INVALID(!service) || INVALID(!reason)) return -1;
  if (!ReadServiceConfig(service).runKey) return FAIL(kErrOpen, "teboservice: [%s] has no configuration", service);
  const auto left = ChangePauseReasons(service, reason, false);
  if (!left) return -1;
  return *left == 0 ? TLIBServiceResume(service) : 0;
}

int TLIBServiceTypePauseByReason(int types, const char *reason) {
  if (INVALID(!reason)) return -1;
  int result = 0;
  for (const ServiceConfig &service : ListServices(types))
    if (TLIBServicePauseByReason(service.name.c_str(), reason) < 0)
      result = FAILED_BY("Failed to pause service [%s].", service.name.c_str());
  return result;
}

int TLIBServiceTypeResumeByReason(int types, const char *reason) {
  if (INVALID(!reason)) return -1;
  int result = 0;
  for (const ServiceConfig &service : ListServices(types))
    if (TLIBServiceResumeByReason(service.name.c_str(), reason) < 0)
      result = FAILED_BY("Failed to resume service [%s].", service.name.c_str());
  return result;
}
