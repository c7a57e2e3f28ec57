#include "common/common.h"

#include <tebosdk/servicecfg.h>

#include "common/services/service_config.h"

namespace {

constexpr char kGlobalSettings[] = "/usr/tebo/etc/teboservice.d/global.setting";

int AppendTexts(const std::vector<std::string> &texts, PTLIBSZLIST *list) {
  for (const std::string &text : texts)
    if (TLIBCSzListFind(*list, text.c_str()) < 0 && TLIBCSzListPush(list, text.c_str()) < 0) return -1;
  return 0;
}

}  // namespace

int TLIBServciecfgEnum(PTLIBSZLIST *paths) {
  const AsRoot root;
  if (INVALID(!paths) || INVALID(!*paths)) return -1;
  const auto services = ReadServiceConfigs();
  if (!services) return -1;
  for (const ServiceConfig &service : *services)
    if (TLIBCSzListPush(paths, ServiceLayerPath(service.name, kShipped).c_str()) < 0) return -1;
  return 0;
}

int TLIBServiceEnum(PTLIBSZLIST *names) {
  const AsRoot root;
  if (INVALID(!names) || INVALID(!*names)) return -1;
  const auto services = ReadServiceConfigs();
  if (!services) return -1;
  for (const ServiceConfig &service : *services)
    if (TLIBCSzListPush(names, service.name.c_str()) < 0) return -1;
  return 0;
}

int TLIBServicecfgInfoGet(const char *service, int category, PTLIBSZLIST *names) {
  const AsRoot root;
  if (INVALID(!service || !names || !*names || !FindServiceCategory(category))) return -1;
  const auto config = ReadServiceConfig(service);
  return config ? AppendTexts(config->List(category), names) : -1;
}

int TLIBServicecfgInfoSet(const char *service, int category, PTLIBSZLIST names) {
  const AsRoot root;
  if (INVALID(!service || !FindServiceCategory(category))) return -1;
  return ChangeServiceList(service, category, [names](std::vector<std::string> &now) {
    now = names ? std::vector<std::string>(names->items, names->items + names->count) : std::vector<std::string>();
  });
}

int ServicecfgListGetFromJArray(json_object *object, const char *key, PTLIBSZLIST *texts) {
  if (INVALID(!object || !key || !texts || !*texts)) return -1;
  return AppendTexts(JsonTexts(JsonGet(object, key)), texts) < 0 ? -1 : (*texts)->count;
}

const TLIB_SERVICECFG_ROW *ServicecfgInfoGet() { return kServiceCategories; }

int TLIBServicecfgInfoFind(const char *service, const char *name, int category) {
  const StringList names;
  PTLIBSZLIST list = names.get;
  if (INVALID(!name) || TLIBServicecfgInfoGet(service, category, &list) < 0) return -1;
  return TLIBCSzListFind(list, name) >= 0;
}

int ServiceIsContainPauseReason(const char *service) {
  const AsRoot root;
  if (INVALID(!service)) return -1;
  const auto config = ReadServiceConfig(service);
  return config && !config->List(TLIB_SERVICECFG_CUSTOM).empty();
}

int TLIBServiceGlobalSettingGet(const char *key, const char *section, PTLIBSZLIST *values) {
  if (INVALID(!key) || INVALID(!values) || INVALID(!*values)) return -1;
  const Json settings(json_object_from_file(kGlobalSettings));
  if (!json_object_is_type(settings.get(), json_type_object)) return RECORD(kErrMalformed);
  json_object *container = section ? JsonGet(settings.get(), section) : settings.get();
  return AppendTexts(JsonTexts(JsonGet(container, key)), values);
}
