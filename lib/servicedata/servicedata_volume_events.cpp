// What lives on a volume follows it when it goes and comes.
#include "common/common.h"

#include <tebosdk/daemon.h>
#include <tebosdk/external.h>
#include <tebosdk/fs.h>
#include <tebosdk/home.h>
#include <tebosdk/service.h>
#include <tebosdk/user.h>

#include "servicedata/servicedata_internal.h"

namespace {

constexpr const char *kMaps[] = {"/usr/tebo/etc/service_volume.map", "/usr/tebo/etc/package_volume.map"};
constexpr char kPackageTool[] = "/usr/tebo/bin/tebopkg", kPackages[] = "/var/packages";

// The front panel shows that something is going on, from the first step to the end.
class Activity {
 public:
  ~Activity() {
    if (begun_) TEBOHWExternalControl(0x5109, 0, nullptr);
  }
  void Begin() {
    if (!std::exchange(begun_, true)) TEBOHWExternalControl(0x5108, 0, nullptr);
  }

 private:
  bool begun_ = false;
};

struct UsbVolume {
  std::string root;
  char uuid[64];
  std::vector<int> data;  // of services
  bool Has(const int *ids) const {
    for (; *ids && *ids != SERVICE_DATA_NONE; ids++)
      if (std::find(data.begin(), data.end(), *ids) != data.end()) return true;
    return false;
  }
};

// 1; 0 for a volume or a model where nothing is to be done; -1.
int ReadVolume(const char *path, UsbVolume *usb, Place caller = Here()) {
  VOLUME_PATH_INFO volume;
  if (!path) return FAIL_AT(caller, kErrBadParameter, "Bad parameters");
  if (!TLIBCSupportGet("support_usb_volume")) return 0;
  const auto fail = [&](const char *what) {
    return LogLineWithRecord(LOG_ERR, caller.file, caller.line, "Fail to get %s of [%s]", what, path), -1;
  };
  if (VolumePathParseEx(path, &volume) < 0) return fail("the volume path");
  if (!(volume.type & VOLUME_USB)) return 0;
  usb->root = volume.root;
  int ids[kLastService], count = kLastService;
  if (TEBOFSUuidGet(volume.root, usb->uuid, sizeof usb->uuid) < 0) return fail("the uuid");
  if (TEBOServiceGetbyVolume(ids, &count, volume.root) < 0) return fail("the services");
  usb->data.assign(ids, ids + count);
  return 1;
}

// The names that a map gives the volume; nothing, recorded, when it can't be read.
std::optional<std::vector<std::string>> Registered(int kind, const UsbVolume &volume, Place caller = Here()) {
  std::vector<std::string> names;
  StringHash map;
  StringList keys;
  if (access(kMaps[kind], F_OK) != 0 && errno == ENOENT) return names;
  if (TLIBCFileGetKeys(kMaps[kind], nullptr, &map.get, "=") < 0 || TLIBCSzHashEnumKey(map.get, &keys.get) < 0) {
    LogLineWithRecord(LOG_ERR, caller.file, caller.line, "Fail to get key/value pair from [%s]", kMaps[kind]);
    return std::nullopt;
  }
  for (const char *name : keys)
    if (strcmp(map[name], volume.uuid) == 0) names.emplace_back(name);
  return names;
}

int TellPackages(const char *action, const UsbVolume &volume, Activity *activity) {
  const auto packages = Registered(PACKAGE_ON_VOLUME, volume);
  for (const std::string &package : packages.value_or(std::vector<std::string>())) {
    activity->Begin();
    if (const int status = Run({kPackageTool, action, package}))
      LOG(LOG_ERR, "%s package error, ret: %d", action, status);
  }
  return packages ? 0 : -1;
}

bool IsSwitchedOff(const TEBO_SERVICE_INFO &service) {
  return !service.runkey || TLIBCFileCheckKeyValue(kSettings, service.runkey, "no", 1) == 1;
}

}  // namespace

int TEBOServiceVolumeRegister(const char *name, const char *volumePath, int kind) {
  const AsRoot asRoot;
  VOLUME_PATH_INFO volume;
  char uuid[64];
  if (INVALID(!name || !volumePath || (kind != SERVICE_ON_VOLUME && kind != PACKAGE_ON_VOLUME))) return -1;
  if (!TLIBCIsJackBrick()) return 0;
  if (VolumePathParseEx(volumePath, &volume) == 0 && TEBOFSUuidGet(volume.root, uuid, sizeof uuid) == 0 &&
      TLIBCFileSetKeyValue(kMaps[kind], name, uuid, nullptr) == 1)
    return 0;
  return FAILED_BY("Fail to register [%s] to [%s] with volume [%s]", name, kMaps[kind], volumePath);
}

int TEBOServiceVolumeUnregister(const char *name, int kind) {
  const AsRoot root;
  if (INVALID(!name || (kind != SERVICE_ON_VOLUME && kind != PACKAGE_ON_VOLUME))) return -1;
  if (!TLIBCIsJackBrick() || TLIBCFileRemoveKey(kMaps[kind], name) >= 0) return 0;
  return FAILED_BY("Fail to unregister [%s] from [%s]", name, kMaps[kind]);
}

int TEBOServiceStopbyVolume(const char *path) {
  const AsRoot root;
  UsbVolume volume;
  if (const int found = ReadVolume(path, &volume); found <= 0) return found;
  Activity activity;
  const int result = TellPackages("pause", volume, &activity);
  for (const int id : {LEGACY_WEB, LEGACY_PRINTER, LEGACY_USERHOME}) {
    if (!volume.Has(TEBOServiceShareIDGet(id))) continue;
    activity.Begin();
    if ((id == LEGACY_WEB ? TEBOWebService(0) : TEBOServiceActionSet(id, LEGACY_STOP)) < 0)
      FAILED_BY("Fail to stop service %d", id);
  }
  return result;
}

int TEBOServiceStartbyVolume(const char *path) {
  const AsRoot root;
  UsbVolume volume;
  if (const int found = ReadVolume(path, &volume); found <= 0) return found;
  const auto names = Registered(SERVICE_ON_VOLUME, volume);
  if (!names) return -1;
  const auto has = [&](const char *name) { return std::find(names->begin(), names->end(), name) != names->end(); };
  constexpr int kHomes[] = {SERVICE_DATA_HOMES, SERVICE_DATA_NONE};
  const bool hasSites = volume.Has(kHomes) && has("userhome") && has("weblocal");  // those of local users
  if (hasSites && SetSetting("supportweblocaluser", "yes") < 0) return -1;

  Activity activity;
  bool webStarted = false;
  for (const int id : {LEGACY_WEB, LEGACY_PRINTER, LEGACY_USERHOME}) {
    const TEBO_SERVICE_INFO &service = *TEBOServiceInfoGet(id);
    // Printing was stopped whether it is registered or not.
    if (!volume.Has(service.data) || (id != LEGACY_PRINTER && !has(service.name)) || !IsSwitchedOff(service)) continue;
    activity.Begin();
    const int started = id == LEGACY_WEB ? TEBOWebService(1) : TEBOServiceActionSet(id, LEGACY_START);
    if (started < 0) FAILED_BY("Fail to start service %s", service.name);
    webStarted = webStarted || id == LEGACY_WEB;
  }
  if (hasSites && !webStarted) TLIBServiceRestart("httpd-user");
  return TellPackages("resume", volume, &activity);
}

int TEBOServiceDisableSet(int id) {
  const AsRoot root;
  constexpr char kMedia[] = "runmediaservice";
  const auto off = [](std::initializer_list<const char *> keys) {
    int result = 0;
    for (const char *key : keys)
      if (SetSetting(key, "no") < 0) result = -1;
    return result;
  };
  switch (id) {
    case SERVICE_DATA_PHOTO:
      return off({"runphoto", kMedia});
    case SERVICE_DATA_VIDEO:
      return off({kMedia});
    case SERVICE_DATA_MUSIC:
      return off({kMedia, "runtuneport"});
    case SERVICE_DATA_MYSQL:
      return off({"runmysql"});
    case SERVICE_DATA_SURVEILLANCE:
      return off({"runsurveillance"});
    case SERVICE_DATA_HOMES:
      // Those of domains and directories may be elsewhere.
      if (!TEBOServiceRemoteHomeCheckAll(nullptr, 0)) return TEBOHomeDisable();
      return TLIBServiceHomeDisablePure(AUTH_LOCAL) < 0 ? -1 : TLIBServiceHomeReload(0);
    case SERVICE_DATA_PGSQL:
      return TLIBServicePauseByReason("pgsql", "no-volume");
    default:
      LOG(LOG_INFO, "Nothing switches the service with data %d off", id);
      return 0;
  }
}

int TEBOServiceRemovebyVolume(const char *volume) {
  const AsRoot root;
  int ids[kLastService], count = kLastService, result = 0;
  if (INVALID(!volume || !*volume)) return -1;
  if (TEBOServiceGetbyVolume(ids, &count, volume) < 0)
    return FAILED_BY("Failed to search services on volume %s", volume);
  for (int i = 0; i < count; i++) {
    if (TEBOServiceDisableSet(ids[i]) < 0) FAILED_BY("Failed to Disable services : ID=%d", ids[i]);
    const DataLock lock(ids[i]);
    const int isThere = lock ? TEBOServiceIsOnVolume(ids[i], volume) : -1;  // it may have moved
    if (isThere < 0 || (isThere > 0 && TEBOServiceLinkRemove(ids[i]) < 0))
      result = FAILED_BY("Failed to remove link : id = %d", ids[i]);
  }
  return result;
}

int TEBOServiceThirdPartyRemovebyVolume(const char *path) {
  const AsRoot asRoot;
  constexpr int kNone = 1;
  VOLUME_PATH_INFO volume;
  // Every package lies below "/".
  if (INVALID(!path || VolumePathParseEx(path, &volume) < 0)) return -1;
  Arguments command = {kPackageTool, "uninstall"};
  for (const std::string &package : Glob(std::string(kPackages) + "/*").value_or(std::vector<std::string>())) {
    char target[PATH_MAX];
    const ssize_t length = readlink((package + "/target").c_str(), target, sizeof target);
    if (length < 0)
      LOG(LOG_ERR, "Fail to read the symbolic link %s/target", package.c_str());
    else if (std::string_view(target, static_cast<size_t>(length)).starts_with(std::string(volume.root) + '/'))
      command.emplace_back(BaseName(package));
  }
  if (command.size() == 2) return kNone;
  const int status = Run(command);
  if (status != 0) LOG(LOG_ERR, "Fail to uninstall %s, err: [%d]", command.back().c_str(), status);
  return status;
}

int TEBOServiceRestartfromVolumeNone(int event) {
  constexpr int kFirstVolume = 3, kAttempts = 3;
  if (INVALID(event != kFirstVolume)) return -1;
  int printing = -1;
  for (int attempt = 0; attempt < kAttempts && printing < 0; attempt++) {
    printing = TLIBNetService(NET_SERVICE_PRINTER, ACTION_RESTART, nullptr);
    if (printing < 0) FAILED_BY("Action of PRINTER Daemon, Failed");
    if (printing < 0 && TLIBCErrGet() != kErrLock) break;
  }
  if (TEBOServiceShareSet(SERVICE_DATA_PGSQL) < 0) return FAILED_BY("Failed to set PGSQL Share");
  if (TLIBServiceResumeByReason("pgsql", "no-volume") < 0) return FAILED_BY("TLIBServiceResumeByReason failed");
  return printing < 0 ? -1 : 0;
}

int TEBOServiceRestore(const char *path) {
  const AsRoot asRoot;
  VOLUME_PATH_INFO volume;
  if (INVALID(!path || VolumePathParseEx(path, &volume) < 0)) return -1;
  int count = 0;
  for (int id = kFirstService; id <= kLastService; id++) {
    TEBO_SERVICE_SETTING setting;
    if (TEBOServiceSettingGet(id, &setting) < 0) return FAILED_BY("Failed to Get service info");
    const std::string data = FolderOfVolume(volume.root, volume.type) + '/' + setting.sharePath;
    if (!setting.supported || setting.onVolume || !IsFolder(data)) continue;
    if (TEBOServiceLinkSet(id, data.c_str()) < 0) return FAILED_BY("Failed to Set service link");
    count++;
  }
  return count;
}
