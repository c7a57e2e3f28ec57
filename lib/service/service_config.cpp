#include "common/common.h"

#include <json-c/json.h>

#include "base/change.h"
#include "common/owned.h"
#include "service/service_internal.h"

namespace {

using Json = Owned<json_object, json_object_put>;

constexpr char kOverrides[] = "/usr/tebo/etc/teboservice.override";

Json ReadLayer(const char *folder, const std::string &service) {
  return Json(json_object_from_file(Format("%s/%s.cfg", folder, service.c_str()).c_str()));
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
    list.emplace_back(json_object_get_string(json_object_array_get_idx(value, i)));
}

}  // namespace

ServiceConfig ReadServiceConfig(const std::string &service) {
  ServiceConfig config;
  if (service.find('/') != std::string::npos) return config;  // the name is no way into other folders
  for (const char *folder : {"/usr/tebo/etc/teboservice.d", kOverrides}) {
    const Json layer = ReadLayer(folder, service);
    config.known = config.known || layer;
    Overlay(config.autoStart, Get(layer.get(), "auto_start"));
    Overlay(config.isFileProtocol, Get(layer.get(), "is_file_protocol"));
    Overlay(config.required, Get(layer.get(), "required_teboservice"));
    Overlay(config.jobs, Get(Get(layer.get(), "init_job_map"), "upstart"));
  }
  return config;
}

int WriteAutoStart(const std::string &service, const char *value) {
  mkdir(kOverrides, 0755);
  FileChange file(Format("%s/%s.cfg", kOverrides, service.c_str()), {.create = true});
  if (!file) return FAIL(file.Code(), "Failed to read the configuration of %s, errno=%m", service.c_str());
  const Json layer(file.text.empty() ? json_object_new_object() : json_tokener_parse(file.text.c_str()));
  if (!json_object_is_type(layer.get(), json_type_object))
    return FAIL(kErrMalformed, "The configuration of %s is damaged", service.c_str());
  json_object_object_add(layer.get(), "auto_start", json_object_new_string(value));
  file.text = json_object_to_json_string(layer.get());
  const int code = file.Save();
  return code ? FAIL(code, "Failed to write the configuration of %s, errno=%m", service.c_str()) : 0;
}

std::vector<ServiceConfig> ListFileServices() {
  std::vector<ServiceConfig> services;
  for (const std::string &path : Glob("/usr/tebo/etc/teboservice.d/*.cfg").value_or(std::vector<std::string>())) {
    const std::string name = BaseName(path);
    ServiceConfig config = ReadServiceConfig(name.substr(0, name.rfind('.')));
    if (config.autoStart == "yes" && config.isFileProtocol == "yes") services.push_back(std::move(config));
  }
  return services;
}
