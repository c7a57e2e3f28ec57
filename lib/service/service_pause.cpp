// A paused service is to run again as soon as what has stopped it is gone.
#include "common/common.h"

#include "service/service_internal.h"

namespace {

bool IsService(const char *service) { return service && *service && strcmp(service, "system") != 0; }

// How many reasons there are then; nothing, recorded, on a failure.
std::optional<size_t> ChangeReasons(const std::string &service, const char *reason, bool add, Place caller = Here()) {
  if (!ReadServiceConfig(service, caller)) return std::nullopt;
  Names reasons;
  const auto change = [&](json_object *object) {
    reasons = JsonTexts(JsonGet(object, "custom"));
    std::erase(reasons, reason);
    if (add) reasons.emplace_back(reason);
    json_object *list = json_object_new_array();
    for (const std::string &each : reasons) json_object_array_add(list, json_object_new_string(each.c_str()));
    json_object_object_add(object, "custom", list);
  };
  if (ChangeServiceLayer(service, kRunTime, change, caller) < 0) return std::nullopt;
  return reasons.size();
}

int Pause(const char *service, bool *wasOff) {
  int runKey;
  if (!IsService(service)) return RECORD(kErrBadParameter);
  const auto config = ReadServiceConfig(service);
  if (!config || TLIBServicecfgRunKeyGet(service, &runKey) < 0) return -1;
  // A pause that failed has marked the service already: its jobs may run.
  if (runKey != TLIB_SERVICE_RUNKEY_ENABLE) return *wasOff = true, StopUnusedJobs(*config);
  auto dependants = DependantsOf(service);
  if (dependants) std::erase(*dependants, "system");
  auto order = dependants ? WithStatus(*dependants, SERVICE_STATUS_RUNNING | SERVICE_STATUS_STOPPED) : std::nullopt;
  if (!order) return -1;
  order->emplace_back(service);
  for (const std::string &each : *order)
    if (TLIBServicecfgRunKeySet(each.c_str(), TLIB_SERVICE_RUNKEY_PAUSE) < 0 ||
        ServiceInitJobAction(each.c_str(), ACTION_SERVICE_PAUSE) < 0)
      return -1;
  TLIBServiceEventEmit(service, ACTION_SERVICE_PAUSE);
  return 0;
}

// The services that need a volume or a share.
std::optional<Names> UsersOf(const char *resource, int category) {
  const StringList services;
  PTLIBSZLIST list = services.get;
  if (TLIBServiceResourceReverseTraversal(resource, category, &list) < 0) return std::nullopt;
  return TakeNames(list);
}

int ChangeShares(const char *service, const char *share, bool add) {
  const StringList shares;
  PTLIBSZLIST list = shares.get;
  if (TLIBServicecfgInfoGet(service, TLIB_SERVICECFG_SHARE, &list) < 0) return -1;
  const int at = TLIBCSzListCaseFind(list, share);
  if ((at >= 0) == add) return 0;
  if (add ? TLIBCSzListPush(&list, share) < 0 : TLIBCSzListRemove(list, at) < 0) return -1;
  return TLIBServicecfgInfoSet(service, TLIB_SERVICECFG_SHARE, list);
}

}  // namespace

int TLIBServicePause(const char *service) {
  const AsRoot root;
  if (INVALID(!service)) return -1;
  LOG(LOG_INFO, "teboservice: [%s] pausing ...", service);
  bool wasOff = false;
  const int result = Pause(service, &wasOff);
  if (result < 0)
    LogLineWithRecord(LOG_INFO, Here().file, Here().line, "teboservice: [%s] pause failed", service);
  else
    LOG(LOG_INFO, wasOff ? "teboservice: [%s] is already disable/pause." : "teboservice: [%s] paused.", service);
  if (!wasOff) ServicecfgLogServAction(service, false, result == 0);
  return result;
}

int TLIBServiceResume(const char *service) {
  const AsRoot root;
  int status;
  if (!IsService(service)) return RECORD(kErrBadParameter);
  if (TLIBServiceStatusGet(service, &status) < 0) return -1;
  if (status == SERVICE_STATUS_RUNNING || status == SERVICE_STATUS_DISABLED) return 0;
  auto order = DependantsOf(service);
  if (!order) return -1;
  order->emplace_back(service);
  int result = 0;
  for (auto name = order->rbegin(); name != order->rend(); ++name) {
    constexpr int kStillPaused = -2;
    if (TLIBServiceStatusGet(name->c_str(), &status) < 0) {
      result = -1;
      continue;
    }
    if (status == SERVICE_STATUS_RUNNING || status == SERVICE_STATUS_DISABLED) continue;
    const int started = TLIBServiceStart(name->c_str(), 0);
    if (started == 0 || started == kStillPaused) continue;
    result = -1;
    if (TLIBServicecfgRunKeySet(service, TLIB_SERVICE_RUNKEY_ENABLE) < 0)
      FAILED_BY("fail to set %s runkey to yes", service);
  }
  return result;
}

int TLIBServicePauseByReason(const char *service, const char *reason) {
  const AsRoot root;
  if (INVALID(!service) || INVALID(!reason)) return -1;
  LOG(LOG_INFO, "teboservice: pause [%s] by reason [%s] ...", service, reason);
  return ChangeReasons(service, reason, true) ? TLIBServicePause(service) : -1;
}

int TLIBServiceResumeByReason(const char *service, const char *reason) {
  const AsRoot root;
  if (INVALID(!service) || INVALID(!reason)) return -1;
  const auto left = ChangeReasons(service, reason, false);
  if (!left) return -1;
  return *left == 0 ? TLIBServiceResume(service) : 0;
}

int TLIBServiceTypePauseByReason(int types, const char *reason) {
  const StringList services;
  PTLIBSZLIST list = services.get;
  if (INVALID(!reason) || TLIBServiceListByType(types, &list) < 0) return -1;
  int result = 0;
  for (const std::string &service : TakeNames(list))
    if (TLIBServicePauseByReason(service.c_str(), reason) < 0)
      result = FAILED_BY("Failed to pause service [%s].", service.c_str());
  return result;
}

int TLIBServiceTypeResumeByReason(int types, const char *reason) {
  const StringList services;
  PTLIBSZLIST list = services.get;
  if (INVALID(!reason) || TLIBServiceListByType(types, &list) < 0) return -1;
  int result = 0;
  for (const std::string &service : TakeNames(list))
    if (TLIBServiceResumeByReason(service.c_str(), reason) < 0)
      result = FAILED_BY("Failed to resume service [%s].", service.c_str());
  return result;
}

int TLIBServicePauseAllByReason(const char *reason, const char *scenario, int stopJobs) {
  const AsRoot root;
  if (INVALID(!reason)) return -1;
  const auto services = ReadServiceConfigs();
  if (!services) return FAILED_BY("Failed to enum services");
  const StringList skipped;
  PTLIBSZLIST skip = skipped.get;
  if (TLIBCSzListPush(&skip, "system") < 0) return -1;
  if (scenario && TLIBServiceGlobalSettingGet(scenario, "skip-action-service", &skip) < 0) return -1;
  for (const ServiceConfig &each : *services) {
    const char *name = each.name.c_str();
    if (TLIBCSzListFind(skip, name) >= 0) continue;
    if (stopJobs) {
      if (TLIBServicePauseByReason(name, reason) < 0)
        LOG(LOG_ERR, "Pause service [%s] by reason of [%s] failed.", name, reason);
      continue;
    }
    LOG(LOG_INFO, "teboservice: pause [%s] by reason [%s] ...", name, reason);
    const int runKey = each.RunKey();
    if (runKey == 0 ||
        (runKey == TLIB_SERVICE_RUNKEY_ENABLE && TLIBServicecfgRunKeySet(name, TLIB_SERVICE_RUNKEY_PAUSE) < 0))
      FAILED_BY("Faild to set service [%s] runkey", name);
    else if (!ChangeReasons(each.name, reason, true))
      FAILED_BY("Faild to add pause reason [%s] to service [%s]", reason, name);
    else if (ServiceSetOverride(name, 1) < 0)
      FAILED_BY("Faild to add override to service [%s] upstart job", name);
  }
  return 0;
}

int TLIBServiceResumeAllByReason(const char *reason) {
  const StringList services;
  PTLIBSZLIST list = services.get;
  if (INVALID(!reason)) return -1;
  if (TLIBServiceEnum(&list) < 0) return FAILED_BY("Failed to enum services");
  if (TLIBServiceSortStartList(&list) < 0) FAILED_BY("Failed to sort service list");
  for (const std::string &service : TakeNames(list)) {
    if (!IsService(service.c_str())) continue;
    LOG(LOG_INFO, "teboservice: resume service [%s] and remove reason [%s] ...", service.c_str(), reason);
    if (TLIBServiceResumeByReason(service.c_str(), reason) < 0)
      FAILED_BY("Resume service [%s] by reason of [%s] failed.", service.c_str(), reason);
  }
  return 0;
}

int TLIBServiceResourceRemove(const char *resource, int category) {
  const auto services = UsersOf(resource, category);
  if (!services) return -1;
  for (const std::string &service : *services)
    if (TLIBServiceStop(service.c_str(), 1) < 0) return -1;
  return 0;
}

int TLIBServiceResourceForbid(const char *resource, int category) {
  const auto services = UsersOf(resource, category);
  if (!services) return -1;
  for (const std::string &service : *services)
    if (TLIBServicePause(service.c_str()) < 0) return -1;
  return 0;
}

int TLIBServiceResourcePermit(const char *resource, int category) {
  const auto services = UsersOf(resource, category);
  if (!services) return -1;
  for (auto service = services->rbegin(); service != services->rend(); ++service) TLIBServiceResume(service->c_str());
  return 0;
}

int TLIBServiceResourceRename(const char *oldName, const char *newName, int category) {
  if (INVALID(!oldName) || INVALID(!newName) || INVALID(category != TLIB_SERVICECFG_SHARE)) return -1;
  const auto services = UsersOf(oldName, category);
  if (!services) return -1;
  for (const std::string &service : *services) {
    const StringList shares;
    PTLIBSZLIST list = shares.get;
    if (TLIBServicecfgInfoGet(service.c_str(), category, &list) < 0) continue;
    for (int at; (at = TLIBCSzListFind(list, oldName)) >= 0;) TLIBCSzListRemove(list, at);
    if (TLIBCSzListFind(list, newName) < 0) TLIBCSzListPush(&list, newName);
    if (TLIBServicecfgInfoSet(service.c_str(), category, list) < 0)
      FAILED_BY("Failed to rename resource [%s] to [%s] for [%s]", oldName, newName, service.c_str());
  }
  return 0;
}

int TLIBServiceShareRegister(const char *service, const char *share) {
  return INVALID(!service) || INVALID(!share) ? -1 : ChangeShares(service, share, true);
}

int TLIBServiceShareUnregister(const char *service, const char *share) {
  return INVALID(!service) || INVALID(!share) ? -1 : ChangeShares(service, share, false);
}
