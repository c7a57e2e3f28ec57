#include "common/common.h"

#include <json-c/printbuf.h>
#include <tebosdk/fs.h>
#include <tebosdk/servicecfg.h>

#include "common/services/service_config.h"

json_object *TLIBServicecfgRootObjGet(const char *service) {
  const AsRoot asRoot;
  if (INVALID(!service)) return nullptr;
  auto config = ReadServiceConfig(service);
  return config ? config->root.release() : nullptr;
}

json_object *TLIBServicecfgRootObjGetByType(const char *service, int layer) {
  const AsRoot root;
  if (INVALID(!service) || INVALID(layer < 0 || layer >= kServiceLayers)) return nullptr;
  return ReadServiceLayer(service, layer).release();
}

int TLIBServicecfgRootObjSetByType(const char *service, json_object *object, int layer) {
  const AsRoot root;
  if (INVALID(!service) || INVALID(!object)) return -1;
  ServiceLayerChange change(service, layer, Here());
  if (!change.object) return -1;
  change.object.reset(json_object_get(object));
  return change.Save();
}

int ServiceGetConfigPathByType(int layer, const char *service, char *path, int size) {
  if (INVALID(layer < 0 || layer >= kServiceLayers || !IsServiceName(service) || !path || size < 1)) return -1;
  return CopyText(path, static_cast<size_t>(size), ServiceLayerPath(service, layer)) ? 0 : RECORD(kErrNameTooLong);
}

int ServiceDumpObjToPath(const char *path, json_object *object) {
  const AsRoot root;
  if (INVALID(!path) || INVALID(!object)) return -1;
  const char *slash = strrchr(path, '/');
  if (!slash) return FAIL(kErrBadPath, "faild to get dir path [%s]", path);
  TEBOFSMkdirP(std::string(path, slash).c_str(), nullptr, 1, 0, 0, 0755);
  const int code = ReplaceFile(path, json_object_to_json_string_ext(object, JSON_C_TO_STRING_PRETTY), 0600);
  return code ? FAIL(code, "Failed to write %s, errno=%m", path) : 0;
}

void ServicecfgObjMerge(json_object *from, json_object *into) {
  if (json_object_is_type(from, json_type_object) && json_object_is_type(into, json_type_object)) MergeJson(from, into);
}

int TLIBServicecfgValidate(const char *path, printbuf *reason) {
  const AsRoot root;
  if (reason) printbuf_reset(reason);
  if (!path) {
    if (reason) sprintbuf(reason, "%s Bad Parameters.", __func__);
    return RECORD(kErrBadParameter);
  }
  std::string why;
  const int result = ValidateServiceFile(path, &why);
  if (reason) sprintbuf(reason, "%s: %s", path, why.c_str());
  return result;
}
