#include "common/common.h"

#include <tebosdk/iptables.h>

#include "base/change.h"
#include "common/tmp_files.h"

const char *const gIptablesShortCutList[7] = {"tc",     "firewall",           "nattest", "portfw",
                                              "fw_dos", "fw_vpn_passthrough", nullptr};

namespace {

constexpr char kUsers[] = "/tmp/iptables_serv_mod_map", kFolder[] = "/lib/modules/";

using Names = std::vector<std::string>;

Names SplitNames(std::string_view text) {
  Names names;
  for (const std::string_view name : Split(text, ",")) names.emplace_back(Trim(name));
  return names;
}
bool Has(const Names &names, std::string_view name) {
  return std::find(names.begin(), names.end(), name) != names.end();
}
std::string JoinNames(const Names &names) {
  std::string text;
  for (const std::string &name : names) text.append(text.empty() ? "" : ",").append(name);
  return text;
}

// Who needs each module.
struct Users {
  std::vector<std::pair<std::string, Names>> modules;

  explicit Users(std::string_view text) {
    for (const std::string_view line : Split(text, "\n")) {
      const size_t middle = line.find('=');
      if (middle == std::string_view::npos) continue;
      std::string_view names = Trim(line.substr(middle + 1));
      if (names.size() > 1 && names.starts_with('"')) names = names.substr(1, names.size() - 2);
      modules.emplace_back(Trim(line.substr(0, middle)), SplitNames(names));
    }
  }
  Names &Of(const std::string &module) {
    for (auto &[name, services] : modules)
      if (name == module) return services;
    return modules.emplace_back(module, Names()).second;
  }
  std::string Text() const {
    std::string text;
    for (const auto &[name, services] : modules)
      if (!services.empty()) text += Format("%s=\"%s\"\n", name.c_str(), JoinNames(services).c_str());
    return text;
  }
  // Whether a service that must see every packet needs one.
  bool IsFilterNeeded() const {
    return std::any_of(modules.begin(), modules.end(), [](const auto &module) {
      return std::any_of(module.second.begin(), module.second.end(), [](const std::string &service) {
        return TLIBIptablesShortCutServCheck(service.c_str()) == 1;
      });
    });
  }
};

// The name of a module's file without its end; it names a file of the modules' folder and no other.
std::optional<std::string> ModuleOf(std::string_view file) {
  for (const std::string_view end : {".ko", ".o"}) {
    const size_t at = file.find(end);
    const bool isName = at != std::string_view::npos && at > 0 && file.find("..") == std::string_view::npos &&
                        !file.starts_with('-') && !file.starts_with('/');
    if (isName) return BaseName(std::string(file.substr(0, at)));
  }
  return FAIL(kErrBadParameter, "Module name should has \".ko\" or \".o\" as filename extension."), std::nullopt;
}

bool IsLoaded(const std::string &module) {
  std::string name = module;
  std::replace(name.begin(), name.end(), '-', '_');
  return access(("/sys/module/" + name).c_str(), F_OK) == 0;
}

// A file that lies in the folder itself is the appliance's; the kernel's own ones may need others first.
bool Load(const std::string &file, const std::string &module) {
  const std::string path = kFolder + file;
  return access(path.c_str(), F_OK) == 0 ? Run({"/sbin/insmod", path}) == 0 : Run({"/sbin/modprobe", module}) == 0;
}

void SetShortCut(const char *service, bool isFilterNeeded) {
  constexpr char kSwitch[] = "/proc/sys/kernel/tebo_netfilter_status";
  if (!TLIBCSupportGet("support_netfliter_shortcut") || TLIBIptablesShortCutServCheck(service) != 1) return;
  if (!WriteInto(kSwitch, isFilterNeeded ? "1\n" : "0\n"))
    LOG(LOG_ERR, "Fail to %s short cut mode", isFilterNeeded ? "disable" : "enable");
}

std::optional<Names> Files(const char *service, PTLIBSZLIST list, Place caller = Here()) {
  const bool isValid = service && *service && !strpbrk(service, ",\"\r\n") && list && list->count > 0;
  if (!isValid) return FAIL_AT(caller, kErrBadParameter, "Bad parameters"), std::nullopt;
  Names files;
  for (int i = 0; i < list->count; i++) files.emplace_back(Trim(list->items[i]));
  return files;
}

// Calls change(users), which says whether it succeeded, and keeps what it changed.
template <class Change>
bool ChangeUsers(const Change &change, Place caller = Here()) {
  if (!MakeOwnFile(kUsers)) return FAIL_AT(caller, kErrOpen, "Touch file (%s) fail!", kUsers), false;
  FileChange file(kUsers, {.seconds = 5});
  if (!file) return FAIL_AT(caller, file.Code(), "fail to lock %s, errno=%m", kUsers), false;
  Users users(file.text);
  if (!change(users)) return false;
  file.text = users.Text();
  const int code = file.Save();
  return code == 0 || (FAIL_AT(caller, code, "Failed to dump to file (%s)", kUsers), false);
}

}  // namespace

int TLIBIptablesModInsert(const char *service, PTLIBSZLIST modules) {
  const AsRoot root;
  const auto files = Files(service, modules);
  if (!files) return -1;
  Names loaded;
  const bool isDone = ChangeUsers([&](Users &users) {
    for (const std::string &file : *files) {
      const auto module = ModuleOf(file);
      if (!module) return false;
      Names &services = users.Of(*module);
      if (!Has(services, service)) services.emplace_back(service);
      if (IsLoaded(*module)) continue;
      if (!Load(file, *module)) return FAIL(kErrCommand, "Insert module (%s) fail!", file.c_str()), false;
      loaded.push_back(*module);
    }
    SetShortCut(service, true);
    return true;
  });
  if (isDone) return static_cast<int>(files->size());
  const KeepRecord keep;
  for (auto module = loaded.rbegin(); module != loaded.rend(); ++module) Run({"/sbin/rmmod", *module});
  return -1;
}

int TLIBIptablesModRemove(const char *service, PTLIBSZLIST modules) {
  const AsRoot root;
  const auto files = Files(service, modules);
  if (!files) return -1;
  if (!IsOwnFile(kUsers)) return 0;
  const bool isDone = ChangeUsers([&](Users &users) {
    for (const std::string &file : *files) {
      const auto module = ModuleOf(file);
      if (!module) return false;
      Names &services = users.Of(*module);
      if (std::erase(services, service) > 0 && services.empty() && IsLoaded(*module)) Run({"/sbin/rmmod", *module});
    }
    if (!users.IsFilterNeeded()) SetShortCut(service, false);
    return true;
  });
  return isDone ? static_cast<int>(files->size()) : -1;
}

int TLIBIptablesServCheck(const char *service, PTLIBSZHASH modules) {
  StringList names;
  if (INVALID(!service || !modules)) return -1;
  TLIBCSzHashEnumKey(modules, &names.get);
  for (const char *module : names) {
    const char *services = TLIBCSzHashGetValue(modules, module);
    if (!services) return FAIL(kErrCommand, "No value for hash key (%s)", module);
    if (Has(SplitNames(services), service)) return 1;
  }
  return 0;
}

const char *const *TLIBGetShortCutList() { return gIptablesShortCutList; }

int TLIBIptablesShortCutServCheck(const char *service) {
  if (INVALID(!service)) return -1;
  for (const char *const *each = gIptablesShortCutList; *each; each++)
    if (strcmp(*each, service) == 0) return 1;
  return 0;
}

int TLIBIptablesAPModeCheck() {
  const AsRoot root;
  if (access(kSettings, R_OK) != 0) return FAIL(kErrOpen, "Failed to get file [%s].", kSettings);
  if (KeyValue(kSettings, "support_net_topology") != "yes") return 0;
  const auto topology = KeyValue(kSettings, "net_topology");
  if (!topology) return FAIL(kErrKeyAbsent, "Failed to get [net_topology] info from [%s], or key not found", kSettings);
  if (topology == "router" || topology == "bridge") return 1;
  return topology == "client" ? 0 : RECORD(kErrMalformed);
}
