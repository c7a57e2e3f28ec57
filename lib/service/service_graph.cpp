// Which services need which, and what else they need.
#include "common/common.h"

#include <tebosdk/share.h>
#include <tebosdk/volume.h>

#include "common/services/service_jobs.h"
#include "service/service_internal.h"

namespace {

constexpr int kResources[] = {TLIB_SERVICECFG_VOLUME, TLIB_SERVICECFG_SHARE, TLIB_SERVICECFG_CUSTOM};

// Walks along `next` in depth. Each name is found once, behind those that it leads to.
template <class Next>
int Walk(const std::string &service, const Next &next, Names *way, Names *found, Place caller) {
  if (HasName(*way, service)) {
    way->push_back(service);
    return FAIL_AT(caller, kErrServiceLoop, "teboservice: [%s] requires itself", service.c_str());
  }
  way->push_back(service);
  const std::optional<Names> names = next(service);
  if (!names) return -1;
  for (const std::string &name : *names) {
    if (HasName(*found, name)) continue;
    if (Walk(name, next, way, found, caller) < 0) return -1;
    found->push_back(name);
  }
  way->pop_back();
  return 0;
}

int GiveWalk(const std::optional<Names> &found, const Names &loop, PTLIBSZLIST *list) {
  if (found) return GiveNames(*found, list);
  if (TLIBCErrGet() != kErrServiceLoop) return -1;
  const KeepRecord record;
  TLIBCSzListRemoveAll(*list);
  GiveNames(loop, list);
  return -1;
}

std::optional<Names> ConflictsOf(const Names &services) {
  Names conflicts;
  for (const std::string &service : services) {
    if (service == kSystem) continue;
    const auto config = ReadServiceConfig(service);
    if (!config) return std::nullopt;
    for (const std::string &name : config->List(TLIB_SERVICECFG_CONFLICT_SERVICE))
      if (!HasName(conflicts, name)) conflicts.push_back(name);
  }
  return conflicts;
}

int AskResources(const Names &services, int categories, PTLIBSZLIST *notReady) {
  Names missing;
  const int ready = AreResourcesReady(services, categories, notReady ? &missing : nullptr);
  return notReady && GiveNames(missing, notReady) < 0 ? -1 : ready;
}

}  // namespace

int GiveNames(const Names &names, PTLIBSZLIST *list) {
  for (const std::string &name : names)
    if (TLIBCSzListFind(*list, name.c_str()) < 0 && TLIBCSzListPush(list, name.c_str()) < 0) return -1;
  return 0;
}

Names TakeNames(PTLIBSZLIST list) { return Names(list->items, list->items + list->count); }

std::optional<Names> RequirementsOf(const std::string &service, Names *loop, Place caller) {
  Names way, found;
  const auto required = [](const std::string &name) -> std::optional<Names> {
    if (name == kSystem) return Names();
    const auto config = ReadServiceConfig(name);
    if (!config) return std::nullopt;
    return config->List(TLIB_SERVICECFG_REQUIRED_SERVICE);
  };
  if (Walk(service, required, &way, &found, caller) == 0) return found;
  if (loop) *loop = way;
  return std::nullopt;
}

std::optional<Names> DependantsOf(const std::string &service, Names *loop, Place caller) {
  const auto services = ReadServiceConfigs(caller);
  if (!services) return std::nullopt;
  Names way, found;
  const auto dependants = [&](const std::string &name) {
    Names names;
    for (const ServiceConfig &each : *services)
      if (HasName(each.List(TLIB_SERVICECFG_REQUIRED_SERVICE), name)) names.push_back(each.name);
    return std::optional(names);
  };
  if (Walk(service, dependants, &way, &found, caller) == 0) return found;
  if (loop) *loop = way;
  return std::nullopt;
}

std::optional<Names> WithStatus(const Names &services, int mask) {
  Names chosen;
  const auto running = services.size() > 1 ? RunningJobs() : std::nullopt;
  for (const std::string &service : services) {
    const int status = service == kSystem ? SERVICE_STATUS_RUNNING : StatusOf(service, running);
    if (status < 0) return std::nullopt;
    if (status & mask) chosen.push_back(service);
  }
  return chosen;
}

int AreResourcesReady(const Names &services, int categories, Names *notReady) {
  Names names[std::size(kResources)];
  for (const std::string &service : services) {
    if (service == kSystem) continue;
    const auto config = ReadServiceConfig(service);
    if (!config) return -1;
    for (size_t i = 0; i < std::size(kResources); i++)
      for (const std::string &name : categories &kResources[i] ? config->List(kResources[i]) : Names())
        if (!HasName(names[i], name)) names[i].push_back(name);
  }
  int ready = 1;
  for (size_t i = 0; i < std::size(kResources); i++)
    for (const std::string &name : names[i]) {
      if (TLIBServiceResourceCheck(kResources[i], name.c_str())) continue;
      if (!notReady) return 0;
      ready = 0;
      if (!HasName(*notReady, name)) notReady->push_back(name);
    }
  return ready;
}

int TLIBServiceTraversal(const char *service, PTLIBSZLIST *required) {
  const AsRoot root;
  if (INVALID(!service || !required || !*required)) return -1;
  Names loop;
  const auto found = RequirementsOf(service, &loop);
  return GiveWalk(found, loop, required);
}

int TLIBServiceReverseTraversal(const char *service, PTLIBSZLIST *dependants) {
  const AsRoot root;
  if (INVALID(!service || !dependants || !*dependants)) return -1;
  Names loop;
  const auto found = DependantsOf(service, &loop);
  return GiveWalk(found, loop, dependants);
}

int TLIBServiceStateSelect(PTLIBSZLIST services, int mask, PTLIBSZLIST *chosen) {
  const AsRoot root;
  if (INVALID(!services || (chosen && !*chosen))) return -1;
  const auto names = WithStatus(TakeNames(services), mask);
  if (!names) return -1;
  if (chosen) return GiveNames(*names, chosen);
  for (int i = services->count - 1; i >= 0; i--)
    if (!HasName(*names, services->items[i])) TLIBCSzListRemove(services, i);
  return 0;
}

int TLIBServiceResourceCheck(int category, const char *resource) {
  if (INVALID(!resource)) return 0;
  switch (category) {
    case TLIB_SERVICECFG_VOLUME: {
      MOUNT_VOL_INFO volume = {};
      if (TEBOMountVolInfoGet(*resource == '/' ? resource : (std::string("/") + resource).c_str(), &volume) < 0)
        return 0;
      return volume.mounted ? 1 : (RECORD(kErrNoVolume), 0);
    }
    case TLIB_SERVICECFG_SHARE:
      return TLIBShareIsAccessible(resource) == 1;
    case TLIB_SERVICECFG_CUSTOM:
      return 0;  // a reason to pause
    default:
      return RECORD(kErrBadParameter), 0;
  }
}

int TLIBServiceResourceTraversal(const char *service, int categories, PTLIBSZLIST *notReady) {
  const AsRoot root;
  if (INVALID(!service || (notReady && !*notReady))) return -1;
  auto services = RequirementsOf(service);
  if (!services) return -1;
  services->emplace_back(service);
  return AskResources(*services, categories, notReady);
}

int ServicecfgDependResourceIsReady(PTLIBSZLIST services, int categories, PTLIBSZLIST *notReady) {
  const AsRoot root;
  return INVALID(!services || (notReady && !*notReady)) ? -1 : AskResources(TakeNames(services), categories, notReady);
}

int TLIBServiceResourceReverseTraversal(const char *resource, int category, PTLIBSZLIST *services) {
  const AsRoot root;
  if (INVALID(!resource || !services || !*services)) return -1;
  if (category != TLIB_SERVICECFG_VOLUME && category != TLIB_SERVICECFG_SHARE) return RECORD(kErrBadParameter);
  const auto all = ReadServiceConfigs();
  if (!all) return -1;
  Names found;
  for (const ServiceConfig &each : *all)
    if (HasName(each.List(category), resource)) found.push_back(each.name);
  return GiveNames(found, services);
}

int ServicecfgConflictServGet(PTLIBSZLIST services, PTLIBSZLIST *conflicts) {
  const AsRoot root;
  if (INVALID(!services || !conflicts || !*conflicts)) return -1;
  const Names names = TakeNames(services);
  const auto found = ConflictsOf(names);
  if (!found || GiveNames(*found, conflicts) < 0) return -1;
  Names both;
  for (const std::string &name : TakeNames(*conflicts))
    if (HasName(names, name)) both.push_back(name);
  if (both.empty()) return 0;
  TLIBCSzListRemoveAll(*conflicts);
  GiveNames(both, conflicts);
  return FAIL(kErrContradiction, "conflict and dependency error: %s", both[0].c_str());
}

int TLIBServicecfgConflictServGet(const char *service, PTLIBSZLIST *conflicts) {
  if (INVALID(!service || !conflicts || !*conflicts)) return -1;
  const StringList services;
  PTLIBSZLIST list = services.get;
  if (!services || TLIBServiceTraversal(service, &list) < 0 || TLIBCSzListPush(&list, service) < 0) return -1;
  return ServicecfgConflictServGet(list, conflicts);
}

int TLIBServiceValidate(const char *service) {
  const AsRoot root;
  const StringList conflicts;
  PTLIBSZLIST list = conflicts.get;
  if (INVALID(!service) || !DependantsOf(service)) return -1;
  return TLIBServicecfgConflictServGet(service, &list);
}

int PushDependServ(const char *service, PTLIBSZLIST *sorted, PTLIBSZLIST *way, PTLIBSZLIST chosen) {
  const AsRoot root;
  if (INVALID(!service) || INVALID(!sorted || !*sorted) || INVALID(!way || !*way) || INVALID(!chosen)) return -1;
  const auto isIn = [&](PTLIBSZLIST list) { return TLIBCSzListFind(list, service) >= 0; };
  if (isIn(*sorted)) return 0;
  if (isIn(*way)) return FAIL(kErrServiceLoop, "loop detect when sort service start order !!");
  if (TLIBCSzListPush(way, service) < 0) return -1;
  if (const auto config = ReadServiceConfig(service))
    for (const std::string &requested : config->List(TLIB_SERVICECFG_REQUEST_SERVICE))
      if (PushDependServ(requested.c_str(), sorted, way, chosen) < 0) FAILED_BY("PushDependServ failed");
  TLIBCSzListRemove(*way, (*way)->count - 1);
  return isIn(chosen) && !isIn(*sorted) && TLIBCSzListPush(sorted, service) < 0 ? -1 : 0;
}

int TLIBServiceSortStartList(PTLIBSZLIST *services) {
  if (INVALID(!services) || INVALID(!*services)) return -1;
  StringList sorted, way;
  for (const std::string &name : TakeNames(*services))
    if (PushDependServ(name.c_str(), &sorted.get, &way.get, *services) < 0) FAILED_BY("PushDependServ failed");
  if (sorted.size() != (*services)->count) return FAILED("item list not match after sort.");
  TLIBCSzListRemoveAll(*services);
  return GiveNames(TakeNames(sorted.get), services);
}
