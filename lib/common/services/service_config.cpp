/*
 * Reads the settings of services from layered JSON files and writes single layers back. Reading
 * starts at the shipped file, which must pass a table of keys and types, then lays the other two
 * layers over it; questions about lists and the run state go to that merged object. Writing opens
 * one layer, alters its object and saves the whole file. Where a change depends on what holds now,
 * the merged object is read while the layer is already open, so that the answer and the write
 * belong together.
 */
#include "common/common.h"

#include "common/services/service_config.h"

#include <sys/stat.h>
#include <tebosdk/error.h>
#include <tebosdk/fs.h>

#include "base/change.h"
#include "base/deadline.h"
#include "common/files.h"

namespace {

// Indexed by ServiceLayer, so the order has to be that of the enum.
constexpr const char *kFolders[] = {"/usr/tebo/etc/teboservice.d", "/usr/tebo/etc/teboservice.override",
                                    "/run/teboservice/service"};
constexpr char kRequired[] = "required_resource", kJobs[] = "init_job_map";

// The first row that doesn't fit decides the message. init_job_map stands before its own lists, so
// that a missing one is reported by its own key. Keys that aren't listed here pass unchecked.
constexpr struct {
  const char *key, *parent;
  json_type type;
  bool required;
} kSchema[] = {{"service_name", nullptr, json_type_string, false},
               {"ip_sensitive", nullptr, json_type_string, false},
               {"mtu_sensitive", nullptr, json_type_string, false},
               {"hostname_sensitive", nullptr, json_type_string, false},
               {"user_controllable", nullptr, json_type_string, false},
               {"support_one_click_enable", nullptr, json_type_string, false},
               {"auto_start", nullptr, json_type_string, true},
               {"volume", kRequired, json_type_array, false},
               {"share", kRequired, json_type_array, false},
               {"custom", kRequired, json_type_array, false},
               {"init_job_map", nullptr, json_type_object, true},
               {"upstart", kJobs, json_type_array, true},
               {"sysv", kJobs, json_type_array, false},
               {"required_teboservice", nullptr, json_type_array, false},
               {"conflict_teboservice", nullptr, json_type_array, false},
               {"firewall_section_map", nullptr, json_type_array, false},
               {"status_hook", nullptr, json_type_string, false},
               {"start_hook", nullptr, json_type_string, false},
               {"stop_hook", nullptr, json_type_string, false},
               {"restart_hook", nullptr, json_type_string, false},
               {"reload_hook", nullptr, json_type_string, false},
               {"display_name", nullptr, json_type_string, false},
               {"skip_bootup_check", nullptr, json_type_string, false},
               {"request_service", nullptr, json_type_array, false}};

// Why an object is no service's configuration; empty when it is one.
std::string Fault(json_object *root) {
  for (const auto &row : kSchema) {
    json_object *container = row.parent ? JsonGet(root, row.parent) : root;
    if (!container && row.required) return Format("required object [%s] is not exist", row.parent);
    if (!container) continue;
    if (!json_object_is_type(container, json_type_object)) return Format("[%s] is not a json type object", row.parent);
    json_object *value = JsonGet(container, row.key);
    if (!value && row.required) return Format("required key [%s] not exist", row.key);
    if (!value) continue;
    if (!json_object_is_type(value, row.type)) return Format("[%s] json type is not correct", row.key);
    if (row.type == json_type_array && json_object_array_length(value) == 0)
      return Format("[%s] json array is empty", row.key);
  }
  return {};
}

// Ignores case and all behind the fifth letter: "Paused" is cut to "Pause" and matches "pause",
// while "yes, please" becomes "yes, " and doesn't match "yes".
bool IsWord(const std::string &text, std::string_view word) {
  return strcasecmp(text.substr(0, 5).c_str(), std::string(word).c_str()) == 0;
}

}  // namespace

// Each row tells under which object a list lies and which layer takes its changes. custom lies at
// the top of the run-time layer, where SetServiceRunKey looks for it.
const TLIB_SERVICECFG_ROW kServiceCategories[] = {
    {TLIB_SERVICECFG_VOLUME, "volume", kRequired, kDecided},
    {TLIB_SERVICECFG_SHARE, "share", kRequired, kDecided},
    {TLIB_SERVICECFG_CUSTOM, "custom", nullptr, kRunTime},
    {TLIB_SERVICECFG_UPSTART, "upstart", kJobs, kDecided},
    {TLIB_SERVICECFG_SYSV, "sysv", kJobs, kDecided},
    {TLIB_SERVICECFG_REQUIRED_SERVICE, "required_teboservice", nullptr, kDecided},
    {TLIB_SERVICECFG_CONFLICT_SERVICE, "conflict_teboservice", nullptr, kDecided},
    {TLIB_SERVICECFG_FIREWALL_SECTION, "firewall_section_map", nullptr, kDecided},
    {TLIB_SERVICECFG_REQUEST_SERVICE, "request_service", nullptr, kDecided},
    {}};

// The value still belongs to the object: callers don't release it, and without a reference of
// their own must not use it longer.
json_object *JsonGet(json_object *object, const char *key) {
  json_object *value = nullptr;
  const bool is = json_object_is_type(object, json_type_object) && json_object_object_get_ex(object, key, &value);
  return is ? value : nullptr;
}

std::vector<std::string> JsonTexts(json_object *array) {
  std::vector<std::string> texts;
  if (!json_object_is_type(array, json_type_array)) return texts;
  for (size_t i = 0; i < json_object_array_length(array); i++) {
    json_object *item = json_object_array_get_idx(array, i);
    if (!json_object_is_type(item, json_type_string)) continue;
    std::string text = json_object_get_string(item);
    if (std::find(texts.begin(), texts.end(), text) == texts.end()) texts.push_back(std::move(text));
  }
  return texts;
}

std::string ServiceLayerPath(const std::string &service, int layer) {
  return Format("%s/%s.cfg", kFolders[layer], service.c_str());
}

// A slash is what could lead elsewhere. Names of dots stay in the folder because of the ending:
// ".." becomes "...cfg".
bool IsServiceName(const char *name) { return name && *name && !strpbrk(name, "/\n"); }

const TLIB_SERVICECFG_ROW *FindServiceCategory(int bit) {
  const TLIB_SERVICECFG_ROW *row = kServiceCategories;
  while (row->bit && row->bit != bit) row++;
  return row->bit ? row : nullptr;
}

// Only the outermost keys are merged: an init_job_map with nothing but sysv replaces the shipped
// one, and its upstart list is gone. Both arguments have to be objects.
void MergeJson(json_object *from, json_object *into) {
  json_object_object_foreach(from, key, value) {
    json_object_object_del(into, key);
    // Both objects hold the value afterwards. Without the further reference, releasing one of them
    // would free what the other still uses.
    json_object_object_add(into, key, json_object_get(value));
  }
}

// A package that is being installed may be writing it.
static bool IsFresh(const std::string &path) {
  constexpr time_t kMoment = 2;
  struct stat status;
  // The inode's time of change counts, as unpacking can set the time of modification to an old
  // one. An age of 0 or 1 seconds is fresh, 2 is not.
  return stat(path.c_str(), &status) == 0 && std::abs(time(nullptr) - status.st_ctime) < kMoment;
}

int ValidateServiceFile(const std::string &path, std::string *why) {
  if (access(path.c_str(), R_OK) != 0) {
    *why = errno == ENOENT ? "not found config file." : "not accessable config file.";
    return RECORD(errno == ENOENT ? kErrVanished : kErrQuery);
  }
  const auto text = ReadFile(path);
  // A folder under this name goes on as a file without JSON, so that it counts as malformed and
  // not as unreadable.
  if (!text && errno != EISDIR) return *why = "can't be read.", RECORD(kErrRead);
  const Json root(text ? json_tokener_parse(text->c_str()) : nullptr);
  *why = root ? Fault(root.get()) : "is not a json format file.";
  return why->empty() ? 0 : RECORD(kErrMalformed);
}

// A shipped one. While it is fresh and has a fault, a package may be writing it.
static Json ReadShipped(const std::string &service, Place caller) {
  const std::string path = ServiceLayerPath(service, kShipped);
  // Reads again until the file is valid, has gone unchanged for IsFresh's moment, or the time is
  // up. An old file with a fault thus fails at the first look.
  for (Deadline end(10);;) {
    const auto text = ReadFile(path);
    if (!text && errno != EISDIR)
      return FAIL_AT(caller, kErrOpen, "Failed to read the config of service [%s], errno=%m", service.c_str());
    Json object(text ? json_tokener_parse(text->c_str()) : nullptr);
    const std::string fault = object ? Fault(object.get()) : "no JSON";
    if (fault.empty()) return object;
    if (!IsFresh(path) || !end.Sleep())
      return FAIL_AT(caller, kErrMalformed, "Failed to validate service file [%s]: %s", path.c_str(), fault.c_str());
  }
}

Json ReadServiceLayer(const std::string &service, int layer, Place caller) {
  if (!IsServiceName(service.c_str()))
    return FAIL_AT(caller, kErrBadParameter, "Fail to get config for service [%s]", service.c_str());
  // Only this layer is held to the schema; the other two need to be objects and no more.
  if (layer == kShipped) return ReadShipped(service, caller);
  const std::string path = ServiceLayerPath(service, layer);
  const auto text = ReadFile(path);
  if (!text && errno != ENOENT)
    return FAIL_AT(caller, kErrOpen, "Failed to read the config of service [%s], errno=%m", service.c_str());
  Json object(text && !text->empty() ? json_tokener_parse(text->c_str()) : nullptr);
  if (json_object_is_type(object.get(), json_type_object)) return object;
  if (text && !text->empty()) LogLine(LOG_ERR, caller.file, caller.line, "%s is malformed", path.c_str());
  return Json(json_object_new_object());
}

std::optional<ServiceConfig> ReadServiceConfig(const std::string &service, Place caller) {
  ServiceConfig config{service, ReadServiceLayer(service, kShipped, caller)};
  for (int layer = kDecided; config.root && layer < kServiceLayers; layer++) {
    const Json over = ReadServiceLayer(service, layer, caller);
    // Without this layer the answer could miss a user's decision, so there is none at all.
    if (!over) return std::nullopt;
    MergeJson(over.get(), config.root.get());
  }
  if (!config.root) return std::nullopt;
  return config;
}

std::optional<std::vector<ServiceConfig>> ReadServiceConfigs(Place caller) {
  std::vector<ServiceConfig> services;
  const auto paths = Glob(ServiceLayerPath("*", kShipped));
  if (!paths) return std::nullopt;
  for (const std::string &path : *paths) {
    std::string name = BaseName(path);
    name.resize(name.size() - strlen(".cfg"));
    if (auto config = ReadServiceConfig(name, caller)) {
      services.push_back(std::move(*config));
    } else if (TLIBCErrGet() == kErrMalformed) {
      // Only a shipped file brings this code, as malformed files of other layers are read as
      // empty. In the subfolder the pattern of Glob no longer finds it, so the next call doesn't
      // stumble over it again.
      const std::string aside = Format("%s/error", kFolders[kShipped]);
      mkdir(aside.c_str(), 0755);
      if (rename(path.c_str(), (aside + '/' + BaseName(path)).c_str()) != 0)
        LogLine(LOG_ERR, caller.file, caller.line, "Failed to move file [%s] to [%s] errno=%d/%m", path.c_str(),
                aside.c_str(), errno);
    } else if (access(path.c_str(), F_OK) == 0 || errno != ENOENT) {
      // A file that vanished since Glob is passed over, as when its package was removed. For one
      // that is still there the whole list fails, since a shorter one would look complete.
      return std::nullopt;  // it may be sound all the same
    }
  }
  return services;
}

int ChangeServiceList(const std::string &service, int category,
                      const std::function<void(std::vector<std::string> &)> &change, Place caller) {
  const TLIB_SERVICECFG_ROW *row = FindServiceCategory(category);
  ServiceLayerChange layer(service, row->layer, caller);
  // Read after the layer was opened, so that no other change of it comes between this state and
  // Save.
  const auto config = layer.object ? ReadServiceConfig(service, caller) : std::nullopt;
  if (!config) return -1;
  // The list that holds is written out in full: with a shipped ["a"] and a change that adds "b",
  // the layer gets ["a", "b"].
  std::vector<std::string> names = config->List(category);
  change(names);
  json_object *container = row->parent ? JsonGet(layer.object.get(), row->parent) : layer.object.get();
  if (!json_object_is_type(container, json_type_object)) {
    // This object will hide the shipped one with all its lists: it begins as a copy.
    container = json_object_new_object();
    json_object *shipped = JsonGet(config->root.get(), row->parent);
    if (json_object_is_type(shipped, json_type_object)) MergeJson(shipped, container);
    json_object_object_add(layer.object.get(), row->parent, container);
  }
  json_object_object_del(container, row->key);
  // An emptied list loses its key, while a parent stays and goes on hiding the shipped lists:
  // {"required_resource": {}} means no volumes and no shares.
  if (!names.empty()) {
    json_object *list = json_object_new_array();
    for (const std::string &name : names) json_object_array_add(list, json_object_new_string(name.c_str()));
    json_object_object_add(container, row->key, list);
  }
  return layer.Save();
}

int SetServiceRunKey(const std::string &service, int runKey, bool staysOff, Place caller) {
  const auto set = [](json_object *object, const char *key, bool isYes) {
    json_object_object_add(object, key, json_object_new_string(isYes ? "yes" : "no"));
  };
  const auto decide = [&](json_object *object) {
    const auto now = staysOff ? ReadServiceConfig(service, caller) : std::nullopt;
    // A pause counts as "yes" here; what makes it one is the key written to the run-time layer
    // below, which ends with the next start of the system.
    if (!staysOff || (now && now->RunKey() != TLIB_SERVICE_RUNKEY_DISABLE))
      set(object, "auto_start", runKey != TLIB_SERVICE_RUNKEY_DISABLE);
  };
  if (ChangeServiceLayer(service, kDecided, decide, caller) < 0) {
    // A full disk keeps no service that is on from being paused.
    const auto now = runKey == TLIB_SERVICE_RUNKEY_DISABLE ? std::nullopt : ReadServiceConfig(service, caller);
    // To enable or pause, it is enough that auto_start says "yes" already, since that is what was
    // to be written. To disable, "no" must have been stored, so this fails.
    if (!now || !IsWord(now->Text("auto_start"), "yes")) return -1;
  }
  // A pause key may stay behind: RunKey asks for auto_start first, and "no" decides.
  if (runKey == TLIB_SERVICE_RUNKEY_DISABLE) return 0;
  const auto pause = [&](json_object *object) {
    // As long as custom lists a reason, the pause goes on: enabling a service with ["backup"]
    // there writes "yes" all the same.
    const bool hasReason = !JsonTexts(JsonGet(object, "custom")).empty();
    set(object, "pause", runKey == TLIB_SERVICE_RUNKEY_PAUSE || hasReason);
  };
  return ChangeServiceLayer(service, kRunTime, pause, caller);
}

std::string ServiceConfig::Text(const char *key) const {
  json_object *value = JsonGet(root.get(), key);
  return json_object_is_type(value, json_type_string) ? json_object_get_string(value) : "";
}

std::vector<std::string> ServiceConfig::List(int category) const {
  const TLIB_SERVICECFG_ROW *row = FindServiceCategory(category);
  json_object *container = row && row->parent ? JsonGet(root.get(), row->parent) : root.get();
  return row ? JsonTexts(JsonGet(container, row->key)) : std::vector<std::string>();
}

int ServiceConfig::RunKey() const {
  const std::string autoStart = Text("auto_start");
  if (IsWord(autoStart, "no")) return TLIB_SERVICE_RUNKEY_DISABLE;
  if (IsWord(autoStart, "pause")) return TLIB_SERVICE_RUNKEY_PAUSE;
  if (!IsWord(autoStart, "yes")) return RECORD(kErrMalformed), 0;
  return IsWord(Text("pause"), "yes") ? TLIB_SERVICE_RUNKEY_PAUSE : TLIB_SERVICE_RUNKEY_ENABLE;
}

struct ServiceLayerChange::Change {
  explicit Change(const std::string &path) : file(path, {.create = true, .mode = 0600}) {}
  FileChange file;
};

ServiceLayerChange::ServiceLayerChange(const std::string &service, int layer, Place caller) : caller_(caller) {
  // Comes before kFolders is indexed. Leaving early leaves object empty, which is what callers
  // check before they call Save.
  if (!IsServiceName(service.c_str()) || layer < 0 || layer >= kServiceLayers) {
    FAIL_AT(caller, kErrBadParameter, "Fail to get config for service [%s]", service.c_str());
    return;
  }
  TEBOFSMkdirP(kFolders[layer], nullptr, 1, 0, 0, 0755);
  // Lives as long as this object, and the lock with it, so that reading, changing and saving are
  // one step for others.
  change_ = std::make_unique<Change>(ServiceLayerPath(service, layer));
  const FileChange &file = change_->file;
  if (!file) {
    FAIL_AT(caller, file.Code(), "Failed to get json object for set service config info, errno=%m");
    return;
  }
  // What is malformed is read as empty, and replaced now.
  object.reset(file.text.empty() ? nullptr : json_tokener_parse(file.text.c_str()));
  if (!json_object_is_type(object.get(), json_type_object)) object.reset(json_object_new_object());
}

// Stands here because unique_ptr needs the whole of Change to delete it.
ServiceLayerChange::~ServiceLayerChange() = default;

int ServiceLayerChange::Save() {
  change_->file.text = std::string(json_object_to_json_string_ext(object.get(), JSON_C_TO_STRING_PRETTY)) + '\n';
  const int code = change_->file.Save();
  return code ? FAIL_AT(caller_, code, "Failed to write the config of a service, errno=%m") : 0;
}
