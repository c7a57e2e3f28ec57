#include "common/common.h"

#include <json-c/json.h>
#include <tebosdk/fs.h>

#include "base/change.h"
#include "common/owned.h"
#include "service/service_internal.h"

namespace {

using Json = Owned<json_object, json_object_put>;

// The keys of each layer replace those of the one before: what was shipped, what users decided, and what holds until the
// next start of the system.
enum Layer { kShipped, kDecided, kRunning };
constexpr const char *kLayers[] = {"/usr/tebo/etc/teboservice.d", "/usr/tebo/etc/teboservice.override",
                                   "/run/teboservice/service"};

std::string PathOf(const std::string &service, Layer layer) {
  return Format("%s/%s.cfg", kLayers[layer], service.c_str());
}

json_object *Get(json_object *object, const char *key) {
  json_object *value = nullptr;
  return json_object_object_get_ex(object, key, &value) ? value : nullptr;
}

void Overlay(std::string &text, json_object *value) {
  if (json_object_is_type(value, json_type_string)) text = json_object_get_string(value);
}

void Overlay(std::vector<std::string> &list, json_object *value) {
  if (!json_object_is_type(value, json_type_array)) return;
  list.clear();
  for (size_t i = 0; i < json_object_array_length(value); i++)
    if (json_object *item = json_object_array_get_idx(value, i); json_object_is_type(item, json_type_string))
      list.emplace_back(json_object_get_string(item));
}

bool Is(const std::string &text, const char *word) { return strcasecmp(text.c_str(), word) == 0; }

// Changes one layer of a service's configuration. Another process waits until it is written.
template <class Change>
int ChangeLayer(const std::string &service, Layer layer, const Change &change, Place caller) {
  TEBOFSMkdirP(kLayers[layer], nullptr, 0, 0, 0, 0755);
  FileChange file(PathOf(service, layer), {.create = true});
  if (!file) return FAIL_AT(caller, file.Code(), "Failed to read the configuration of %s, errno=%m", service.c_str());
  const Json object(file.text.empty() ? json_object_new_object() : json_tokener_parse(file.text.c_str()));
  if (!json_object_is_type(object.get(), json_type_object))
    return FAIL_AT(caller, kErrMalformed, "The configuration of %s is damaged", service.c_str());
  change(object.get());
  file.text = json_object_to_json_string(object.get());
  const int code = file.Save();
  return code ? FAIL_AT(caller, code, "Failed to write the configuration of %s, errno=%m", service.c_str()) : 0;
}

int SetKey(const char *service, Layer layer, const char *key, const char *value, Place caller = Here()) {
  const auto set = [&](json_object *object) { json_object_object_add(object, key, json_object_new_string(value)); };
  return ChangeLayer(service, layer, set, caller);
}

}  // namespace

ServiceConfig ReadServiceConfig(const std::string &service) {
  ServiceConfig config{.name = service};
  if (service.find('/') != std::string::npos) return config;  // the name is no way into other folders
  std::string autoStart, pause, isFileProtocol, isApplication;
  for (const Layer layer : {kShipped, kDecided, kRunning}) {
    const Json object(json_object_from_file(PathOf(service, layer).c_str()));
    if (!object && layer == kShipped) return config;
    Overlay(autoStart, Get(object.get(), "auto_start"));
    Overlay(pause, Get(object.get(), "pause"));
    Overlay(isFileProtocol, Get(object.get(), "is_file_protocol"));
    Overlay(isApplication, Get(object.get(), "is_application"));
    Overlay(config.required, Get(object.get(), "required_teboservice"));
    Overlay(config.jobs, Get(Get(object.get(), "init_job_map"), "upstart"));
    Overlay(config.reasons, Get(object.get(), "custom"));
  }
  if (Is(autoStart, "yes")) config.runKey = Is(pause, "yes") ? SERVICE_PAUSED : SERVICE_ON;
  if (Is(autoStart, "no")) config.runKey = SERVICE_OFF;
  if (Is(autoStart, "pause")) config.runKey = SERVICE_PAUSED;
  config.types = (isFileProtocol == "yes" ? SERVICE_TYPE_FILE_PROTOCOL : 0) |
                 (isApplication == "no" ? 0 : SERVICE_TYPE_APPLICATION);
  return config;
}

std::vector<ServiceConfig> ListServices(int types) {
  std::vector<ServiceConfig> services;
  for (const std::string &path : Glob(PathOf("*", kShipped)).value_or(std::vector<std::string>())) {
    const std::string name = BaseName(path);
    ServiceConfig config = ReadServiceConfig(name.substr(0, name.rfind('.')));
    if (config.runKey && config.types & types) services.push_back(std::move(config));
  }
  return services;
}

std::optional<size_t> ChangePauseReasons(const std::string &service, const char *reason, bool add, Place caller) {
  std::vector<std::string> reasons;
  const auto change = [&](json_object *object) {
    Overlay(reasons, Get(object, "custom"));
    std::erase(reasons, reason);
    if (add) reasons.emplace_back(reason);
    json_object *list = json_object_new_array();
    for (const std::string &each : reasons) json_object_array_add(list, json_object_new_string(each.c_str()));
    json_object_object_add(object, "custom", list);
  };
  return ChangeLayer(service, kRunning, change, caller) == 0 ? std::optional(reasons.size()) : std::nullopt;
}

int TLIBServicecfgRunKeyGet(const char *service, int *runKey) {
  if (!service || !runKey) return RECORD(kErrBadParameter);
  *runKey = ReadServiceConfig(service).runKey;
  return *runKey ? 0 : RECORD(kErrMalformed);
}

int TLIBServicecfgRunKeySet(const char *service, int runKey) {
  if (!service || strchr(service, '/') || runKey < SERVICE_ON || runKey > SERVICE_PAUSED)
    return RECORD(kErrBadParameter);
  if (SetKey(service, kDecided, "auto_start", runKey == SERVICE_OFF ? "no" : "yes") < 0) return -1;
  if (runKey == SERVICE_OFF) return 0;
  const bool isPaused = runKey == SERVICE_PAUSED || !ReadServiceConfig(service).reasons.empty();
  return SetKey(service, kRunning, "pause", isPaused ? "yes" : "no");
}
