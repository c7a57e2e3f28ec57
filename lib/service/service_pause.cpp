// A paused service is to run again as soon as what has stopped it is gone.
#include "common/common.h"

#include "common/outlive_caller.h"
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
  if (!IsService(service)) return RECORD(kErrBadParameter);
  const auto config = ReadServiceConfig(service);
  const int runKey = config ? config->RunKey() : 0;
  if (runKey == 0) return -1;
  if (runKey != TLIB_SERVICE_RUNKEY_ENABLE && !IsHalfOff(*config)) return *wasOff = true, StopUnusedJobs(*config);
  auto order = UsersToStop(service, false);
  if (!order) return -1;
  order->emplace_back(service);
  for (const std::string &each : *order)
    if (SwitchOff(each, TLIB_SERVICE_RUNKEY_PAUSE) < 0) return -1;
  TLIBServiceEventEmit(service, ACTION_SERVICE_PAUSE);
  return 0;
}

int PauseAndTell(const char *service) {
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

bool IsOff(const std::string &service) {
  const KeepRecord record;
  const auto config = ReadServiceConfig(service);
  return config && config->RunKey() == TLIB_SERVICE_RUNKEY_DISABLE;
}

// Starts a service, and those that need it, unless they are off: also when it runs itself, and only one of them was left.
int BeginResume(const std::string &service, Names *begun) {
  const auto config = ReadServiceConfig(service);
  const int runKey = config ? config->RunKey() : 0;
  if (runKey == 0) return -1;
  if (runKey == TLIB_SERVICE_RUNKEY_DISABLE) return 0;
  auto order = DependantsOf(service);
  if (!order) return -1;
  order->push_back(service);
  int result = 0;
  for (auto name = order->rbegin(); name != order->rend(); ++name) {
    constexpr int kStillPaused = -2;
    int status;
    if (TLIBServiceStatusGet(name->c_str(), &status) < 0) {
      result = -1;
      continue;
    }
    if (status == SERVICE_STATUS_RUNNING || status == SERVICE_STATUS_DISABLED) continue;
    const int started = BeginStart(name->c_str(), false, begun, true);
    if (started == 0 || started == kStillPaused || IsOff(*name)) continue;
    result = -1;
    const KeepRecord record;
    if (SetServiceRunKey(service, TLIB_SERVICE_RUNKEY_ENABLE, true) < 0)
      FAILED_BY("fail to set %s runkey to yes", service.c_str());
  }
  return result;
}

// Takes a reason away, and starts those that have none left.
int ResumeWithout(const Names &services, const char *reason) {
  Names begun;
  int result = 0;
  for (const std::string &service : services) {
    const auto left = ChangeReasons(service, reason, false);
    if (!left || (*left == 0 && BeginResume(service, &begun) < 0))
      result = FAILED_BY("Failed to resume service [%s].", service.c_str());
  }
  return FinishStarts(begun) < 0 ? -1 : result;
}

// The services that need a volume or a share.
std::optional<Names> UsersOf(const char *resource, int category) {
  const StringList services;
  PTLIBSZLIST list = services.get;
  if (TLIBServiceResourceReverseTraversal(resource, category, &list) < 0) return std::nullopt;
  return TakeNames(list);
}

int ChangeShares(const char *service, const char *share, bool add) {
  const AsRoot root;
  return ChangeServiceList(service, TLIB_SERVICECFG_SHARE, [=](Names &shares) {
    const auto isIt = [share](const std::string &each) { return strcasecmp(each.c_str(), share) == 0; };
    if (!add)
      std::erase_if(shares, isIt);
    else if (std::none_of(shares.begin(), shares.end(), isIt))
      shares.emplace_back(share);
  });
}

}  // namespace

int TLIBServicePause(const char *service) {
  const AsRoot root;
  if (INVALID(!service)) return -1;
  return OutliveCaller([&] { return PauseAndTell(service); }).value_or(-1);
}

int TLIBServiceResume(const char *service) {
  const AsRoot root;
  if (!IsService(service)) return RECORD(kErrBadParameter);
  const auto resume = [&] {
    Names begun;
    const int result = BeginResume(service, &begun);
    return FinishStarts(begun) < 0 ? -1 : result;
  };
  return OutliveCaller(resume).value_or(-1);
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
  return OutliveCaller([&] { return ResumeWithout({service}, reason); }).value_or(-1);
}

int TLIBServiceTypePauseByReason(int types, const char *reason) {
  const StringList services;
  PTLIBSZLIST list = services.get;
  if (INVALID(!reason) || TLIBServiceListByType(types, &list) < 0) return -1;
  const auto pause = [&] {
    int result = 0;
    for (const std::string &service : TakeNames(list))
      if (TLIBServicePauseByReason(service.c_str(), reason) < 0)
        result = FAILED_BY("Failed to pause service [%s].", service.c_str());
    return result;
  };
  return OutliveCaller(pause).value_or(-1);
}

int TLIBServiceTypeResumeByReason(int types, const char *reason) {
  const AsRoot root;
  const StringList services;
  PTLIBSZLIST list = services.get;
  if (INVALID(!reason) || TLIBServiceListByType(types, &list) < 0) return -1;
  return OutliveCaller([&] { return ResumeWithout(TakeNames(list), reason); }).value_or(-1);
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
  const auto mark = [reason](const ServiceConfig &each) -> int {
    const char *name = each.name.c_str();
    LOG(LOG_INFO, "teboservice: pause [%s] by reason [%s] ...", name, reason);
    const int runKey = each.RunKey();
    if (runKey == 0 ||
        (runKey == TLIB_SERVICE_RUNKEY_ENABLE && SetServiceRunKey(each.name, TLIB_SERVICE_RUNKEY_PAUSE, true) < 0))
      return FAILED_BY("Faild to set service [%s] runkey", name);
    if (!ChangeReasons(each.name, reason, true))
      return FAILED_BY("Faild to add pause reason [%s] to service [%s]", reason, name);
    if (ServiceSetOverride(name, 1) < 0) return FAILED_BY("Faild to add override to service [%s] upstart job", name);
    return 0;
  };
  const auto pause = [&] {
    for (const ServiceConfig &each : *services)
      if (TLIBCSzListFind(skip, each.name.c_str()) >= 0)
        continue;
      else if (!stopJobs)
        mark(each);
      else if (TLIBServicePauseByReason(each.name.c_str(), reason) < 0)
        LOG(LOG_ERR, "Pause service [%s] by reason of [%s] failed.", each.name.c_str(), reason);
    return 0;
  };
  return OutliveCaller(pause).value_or(-1);
}

int TLIBServiceResumeAllByReason(const char *reason) {
  const AsRoot root;
  const StringList services;
  PTLIBSZLIST list = services.get;
  if (INVALID(!reason)) return -1;
  if (TLIBServiceEnum(&list) < 0) return FAILED_BY("Failed to enum services");
  if (TLIBServiceSortStartList(&list) < 0) FAILED_BY("Failed to sort service list");
  Names names = TakeNames(list);
  std::erase(names, kSystem);
  LOG(LOG_INFO, "teboservice: resume all services and remove reason [%s] ...", reason);
  OutliveCaller([&] { return ResumeWithout(names, reason); });
  return 0;
}

// The same for all services that need a volume or a share, up to the first that fails.
static int ForUsersOf(const char *resource, int category, const std::function<int(const char *)> &action) {
  const auto change = [&] {
    const auto services = UsersOf(resource, category);
    if (!services) return -1;
    for (const std::string &service : *services)
      if (action(service.c_str()) < 0) return -1;
    return 0;
  };
  return OutliveCaller(change).value_or(-1);
}

int TLIBServiceResourceRemove(const char *resource, int category) {
  return ForUsersOf(resource, category, [](const char *service) { return TLIBServiceStop(service, 1); });
}

int TLIBServiceResourceForbid(const char *resource, int category) {
  return ForUsersOf(resource, category, TLIBServicePause);
}

int TLIBServiceResourcePermit(const char *resource, int category) {
  const AsRoot root;
  const auto services = UsersOf(resource, category);
  if (!services) return -1;
  const auto resume = [&] {
    Names begun;
    for (auto service = services->rbegin(); service != services->rend(); ++service) BeginResume(*service, &begun);
    return FinishStarts(begun);
  };
  OutliveCaller(resume);
  return 0;
}

int TLIBServiceResourceRename(const char *oldName, const char *newName, int category) {
  const AsRoot root;
  if (INVALID(!oldName) || INVALID(!newName) || INVALID(category != TLIB_SERVICECFG_SHARE)) return -1;
  const auto services = UsersOf(oldName, category);
  if (!services) return -1;
  const auto rename = [&](Names &shares) {
    if (std::erase(shares, oldName) > 0 && !HasName(shares, newName)) shares.emplace_back(newName);
  };
  for (const std::string &service : *services)
    if (ChangeServiceList(service, category, rename) < 0)
      FAILED_BY("Failed to rename resource [%s] to [%s] for [%s]", oldName, newName, service.c_str());
  return 0;
}

int TLIBServiceShareRegister(const char *service, const char *share) {
  return INVALID(!service) || INVALID(!share) ? -1 : ChangeShares(service, share, true);
}

int TLIBServiceShareUnregister(const char *service, const char *share) {
  return INVALID(!service) || INVALID(!share) ? -1 : ChangeShares(service, share, false);
}
