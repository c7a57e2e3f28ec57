#include "common/common.h"

#include <tebosdk/servicecfg.h>

#include "common/services/service_config.h"

int TLIBServicecfgStrGet(const char *service, const char *key, char *value, int size) {
  const AsRoot asRoot;
  if (INVALID(!service || !key || !value || size < 1)) return -1;
  const auto config = ReadServiceConfig(service);
  if (!config) return -1;
  json_object *found = JsonGet(config->root.get(), key);
  if (!found) return 0;
  if (!json_object_is_type(found, json_type_string)) return RECORD(kErrMalformed);
  CopyText(value, static_cast<size_t>(size), json_object_get_string(found));
  return 1;
}

int TLIBServicecfgStrSet(const char *service, const char *key, const char *value, int layer) {
  const AsRoot root;
  if (INVALID(!service || !key)) return -1;
  return ChangeServiceLayer(service, layer, [&](json_object *object) {
    json_object_object_del(object, key);
    if (value) json_object_object_add(object, key, json_object_new_string(value));
  });
}

int TLIBServicecfgServiceNameGet(const char *service, char *name, int size) {
  return TLIBServicecfgStrGet(service, "service_name", name, size);
}

int TLIBServicecfgDisplayNameGet(const char *service, char *name, int size) {
  const int found = TLIBServicecfgStrGet(service, "display_name", name, size);
  if (found == 0) CopyText(name, static_cast<size_t>(size), service);
  return found < 0 ? -1 : 0;
}

int TLIBServicecfgStatusHookGet(const char *service, char *path, int size) {
  return TLIBServicecfgStrGet(service, "status_hook", path, size);
}

int TLIBServicecfgActionHookGet(const char *service, int action, char *path, int size) {
  constexpr const char *kHooks[] = {"start_hook", "stop_hook", "restart_hook", "reload_hook", "stop_hook"};
  if (INVALID(action < 0 || action >= static_cast<int>(std::size(kHooks)))) return -1;
  return TLIBServicecfgStrGet(service, kHooks[action], path, size);
}

int TLIBServicecfgRunKeyGet(const char *service, int *runKey) {
  const AsRoot root;
  if (INVALID(!service || !runKey)) return -1;
  const auto config = ReadServiceConfig(service);
  if (!config) return -1;
  *runKey = config->RunKey();
  return *runKey ? 0 : -1;
}

int TLIBServicecfgRunKeySet(const char *service, int runKey) {
  const AsRoot root;
  if (INVALID(!service || runKey < TLIB_SERVICE_RUNKEY_ENABLE || runKey > TLIB_SERVICE_RUNKEY_PAUSE)) return -1;
  return SetServiceRunKey(service, runKey, false);
}
