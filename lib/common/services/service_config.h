// What the configuration of a system service says. It has three layers, JSON objects in a file each: what was shipped, what
// users decided, and what holds until the next start of the system. The keys of each replace those of the one before.
#pragma once

#include <tebosdk/servicecfg.h>

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "common/failure.h"
#include "common/json.h"

json_object *JsonGet(json_object *object, const char *key);  // NULL also where there is no object
std::vector<std::string> JsonTexts(json_object *array);      // each once; other elements are left out

enum ServiceLayer { kShipped, kDecided, kRunTime, kServiceLayers };
std::string ServiceLayerPath(const std::string &service, int layer);
bool IsServiceName(const char *name);  // one that leads to no other folder

// One layer. Where users decided nothing yet it is an empty object, and so is a malformed one. Nothing, recorded, where it
// can't be read, or what was shipped isn't valid.
Json ReadServiceLayer(const std::string &service, int layer, Place caller = Here());

// Reads, changes and writes a layer; others wait. 0 or -1, recorded.
template <class Change>
int ChangeServiceLayer(const std::string &service, int layer, const Change &change, Place caller = Here());

// Replaces a list of names in its layer by what `change` makes of that which holds now, while others wait. 0 or -1, recorded.
int ChangeServiceList(const std::string &service, int category,
                      const std::function<void(std::vector<std::string> &)> &change, Place caller = Here());

// As TLIBServicecfgRunKeySet. With `staysOff` a service that was switched off since its caller looked stays off.
int SetServiceRunKey(const std::string &service, int runKey, bool staysOff, Place caller = Here());

// The lists of names in a configuration, up to a row of zeroes.
extern const TLIB_SERVICECFG_ROW kServiceCategories[];
const TLIB_SERVICECFG_ROW *FindServiceCategory(int bit);

// Lays the keys of an object over those of another one.
void MergeJson(json_object *from, json_object *into);

struct ServiceConfig {
  std::string name;
  Json root;
  std::string Text(const char *key) const;  // empty when there is none
  bool Has(const char *key) const { return JsonGet(root.get(), key) != nullptr; }
  std::vector<std::string> List(int category) const;
  int RunKey() const;  // 0, recorded, when the configuration doesn't tell
};
std::optional<ServiceConfig> ReadServiceConfig(const std::string &service, Place caller = Here());
// All of them; those that aren't valid, and aren't just being written, are put aside.
std::optional<std::vector<ServiceConfig>> ReadServiceConfigs(Place caller = Here());

// Whether a shipped file is valid, and if not why.
int ValidateServiceFile(const std::string &path, std::string *why);

// Opens a layer to change it, under its lock: see ChangeServiceLayer.
class ServiceLayerChange {
 public:
  ServiceLayerChange(const std::string &service, int layer, Place caller);
  ~ServiceLayerChange();
  Json object;  // none when it can't be changed
  int Save();

 private:
  struct Change;
  std::unique_ptr<Change> change_;
  Place caller_;
};
template <class Change>
int ChangeServiceLayer(const std::string &service, int layer, const Change &change, Place caller) {
  ServiceLayerChange file(service, layer, caller);
  if (!file.object) return -1;
  change(file.object.get());
  return file.Save();
}
