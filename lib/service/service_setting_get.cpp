#include "common/common.h"

#include <tebosdk/volume.h>

#include "service/service_internal.h"

namespace {

enum ShareKind { kHiddenFolder, kShare, kDatabase };
constexpr uint32_t kAnyDisk = VOLUME_INTERNAL | VOLUME_USB | VOLUME_SATA;

struct ServiceData {
  const char *share, *link, *runkey;
  ShareKind kind;
  bool noCluster;
  uint32_t volumeTypes;
  std::initializer_list<const char *> capabilities;  // of the model, one of which it takes
};

const ServiceData kData[] = {
    {"web", "web", "", kShare, true, VOLUME_INTERNAL, {"supportweb"}},
    {"photo", "photo", "runphoto", kShare, true, VOLUME_INTERNAL, {"supportphoto", "supportmediaservice"}},
    {"NetBackup", "NetBackup", "", kShare, true, VOLUME_INTERNAL, {"netbkp"}},
    {"download", "download", "download_enabled", kHiddenFolder, true, kAnyDisk, {"support_download"}},
    {"video", "video", "runmediaservice", kShare, true, VOLUME_INTERNAL, {"supportmediaservice"}},
    {"music",
     "music",
     "runmediaservice",
     kShare,
     true,
     VOLUME_INTERNAL,
     {"supportmediaservice", "support_audio", "supportitunes"}},
    {"mysql", "mysql", "runmysql", kDatabase, true, VOLUME_INTERNAL, {"supportmysql"}},
    {"spool", "printer", "", kHiddenFolder, false, VOLUME_INTERNAL, {}},
    {"surveillance", "surveillance", "runsurveillance", kShare, true, VOLUME_INTERNAL, {"supportsurveillance"}},
    {"homes", "homes", "userHomeEnable", kShare, false, VOLUME_INTERNAL, {}},
    {"pgsql", "pgsql", "", kDatabase, true, VOLUME_INTERNAL, {}},
};

// 1 when the link leads to a folder on a volume, 0 when not.
int ResolveLink(TEBO_SERVICE_SETTING *setting, Place caller = Here()) {
  char target[PATH_MAX];
  const ssize_t length = readlink(setting->link, target, sizeof target - 1);
  if (length < 0 && errno == ENOENT) return 0;
  if (length < 0)
    return FAIL_AT(caller, errno == EINVAL ? kErrNotLink : kErrStep, "%s is no link, errno=%m", setting->link);
  target[length] = '\0';
  CopyText(setting->target, sizeof setting->target, target);
  VOLUME_PATH_INFO volume;
  if (VolumePathParseEx(target, &volume) < 0) return LOG(LOG_ERR, "Fail to parse volume path of [%s]", target), 0;
  CopyText(setting->volumePath, sizeof setting->volumePath, volume.root);
  setting->external = (volume.type & (VOLUME_USB | VOLUME_SATA)) != 0;
  struct stat folder;
  return stat(target, &folder) == 0 && S_ISDIR(folder.st_mode);
}

}  // namespace

int TEBOServiceSettingGet(int id, TEBO_SERVICE_SETTING *setting) {
  if (id < 1 || id > static_cast<int>(std::size(kData)) || !setting) return RECORD(kErrBadParameter);
  const ServiceData &data = kData[id - 1];
  *setting = {.id = static_cast<uint32_t>(id),
              .shareKind = static_cast<uint32_t>(data.kind),
              .noCluster = data.noCluster,
              .volumeTypes = data.volumeTypes};
  CopyText(setting->share, sizeof setting->share, data.share);
  CopyText(setting->link, sizeof setting->link, Format("/var/services/%s", data.link));
  CopyText(setting->runkey, sizeof setting->runkey, data.runkey);
  constexpr const char *kFolders[] = {"@", "", "@database/"};
  CopyText(setting->sharePath, sizeof setting->sharePath, std::string(kFolders[data.kind]) + data.share);
  setting->supported =
      data.capabilities.size() == 0 || std::any_of(data.capabilities.begin(), data.capabilities.end(),
                                                   [](const char *capability) { return TLIBCSupportGet(capability); });
  if (TLIBCIsJackBrick()) {
    setting->volumeTypes = VOLUME_USB;
    if (id == SERVICE_DATA_WEB || id == SERVICE_DATA_HOMES) setting->skipFs = -9;
  }
  const int found = ResolveLink(setting);
  setting->onVolume = found == 1;
  return found;
}
