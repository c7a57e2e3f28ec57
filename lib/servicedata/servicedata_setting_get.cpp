#include "common/common.h"

#include "servicedata/servicedata_internal.h"

namespace {

constexpr uint32_t kAnyDisk = VOLUME_INTERNAL | VOLUME_USB | VOLUME_SATA;
constexpr int kFolder = SERVICE_DATA_IN_FOLDER, kShare = SERVICE_DATA_IN_SHARE, kDatabase = SERVICE_DATA_IN_DATABASES;

struct ServiceData {
  const char *share, *link, *runkey;
  int kind;
  bool noCluster;
  uint32_t volumeTypes;
  std::initializer_list<const char *> capabilities;  // of the model, one of which it takes
};

const ServiceData kData[] = {
    {"web", "web", "", kShare, true, VOLUME_INTERNAL, {"supportweb"}},
    {"photo", "photo", "runphoto", kShare, true, VOLUME_INTERNAL, {"supportphoto", "supportmediaservice"}},
    {"NetBackup", "NetBackup", "", kShare, true, VOLUME_INTERNAL, {"netbkp"}},
    {"download", "download", "download_enabled", kFolder, true, kAnyDisk, {"support_download"}},
    {"video", "video", "runmediaservice", kShare, true, VOLUME_INTERNAL, {"supportmediaservice"}},
    {"music",
     "music",
     "runmediaservice",
     kShare,
     true,
     VOLUME_INTERNAL,
     {"supportmediaservice", "support_audio", "supportitunes"}},
    {"mysql", "mysql", "runmysql", kDatabase, true, VOLUME_INTERNAL, {"supportmysql"}},
    {"spool", "printer", "", kFolder, false, VOLUME_INTERNAL, {}},
    {"surveillance", "surveillance", "runsurveillance", kShare, true, VOLUME_INTERNAL, {"supportsurveillance"}},
    {"homes", "homes", "userHomeEnable", kShare, false, VOLUME_INTERNAL, {}},
    {"pgsql", "pgsql", "", kDatabase, true, VOLUME_INTERNAL, {}},
};

// A share may be written in other letters than its service's name.
std::string StoredName(const char *name) {
  Share share;
  const KeepRecord record;
  return TEBOShareGet(name, Out(share)) == 0 ? share->szName : name;
}

}  // namespace

int TEBOServiceVolumeGetbyLink(const char *link, char *target, int targetSize, char *volume, int volumeSize) {
  const AsRoot asRoot;
  if (INVALID(!link || !*link || !target || targetSize < 1 || !volume || volumeSize < 1)) return -1;
  *target = *volume = '\0';
  char path[PATH_MAX];
  const ssize_t length = readlink(link, path, sizeof path - 1);
  if (length < 0 && errno == ENOENT) return 0;
  if (length < 0 && errno == EINVAL) return RECORD(kErrNotLink);
  if (length < 0) return FAIL(kErrStep, "szLinkPath = %s, errno=%m", link);
  path[length] = '\0';
  CopyText(target, static_cast<size_t>(targetSize), path);
  VOLUME_PATH_INFO info;
  if (VolumePathParseEx(path, &info) < 0) return LOG(LOG_ERR, "Fail to parse volume path of [%s]", path), 0;
  CopyText(volume, static_cast<size_t>(volumeSize), info.root);
  return IsFolder(path);
}

int TEBOServiceSettingGet(int id, TEBO_SERVICE_SETTING *setting) {
  if (id < kFirstService || id > kLastService || !setting) return RECORD(kErrBadParameter);
  const ServiceData &data = kData[id - 1];
  *setting = {.id = static_cast<uint32_t>(id),
              .shareKind = static_cast<uint32_t>(data.kind),
              .noCluster = data.noCluster,
              .volumeTypes = data.volumeTypes};
  CopyText(setting->share, sizeof setting->share, data.share);
  CopyText(setting->link, sizeof setting->link, Format("/var/services/%s", data.link));
  CopyText(setting->runkey, sizeof setting->runkey, data.runkey);
  constexpr const char *kFolders[] = {"@", "", "@database/"};
  CopyText(setting->sharePath, sizeof setting->sharePath,
           kFolders[data.kind] + (data.kind == kShare ? StoredName(data.share) : std::string(data.share)));
  setting->supported =
      data.capabilities.size() == 0 || std::any_of(data.capabilities.begin(), data.capabilities.end(),
                                                   [](const char *capability) { return TLIBCSupportGet(capability); });
  if (TLIBCIsJackBrick()) {
    setting->volumeTypes = VOLUME_USB;
    if (id == SERVICE_DATA_WEB || id == SERVICE_DATA_HOMES) setting->skipFs = -9;
  }
  const int found = TEBOServiceVolumeGetbyLink(setting->link, setting->target, sizeof setting->target,
                                               setting->volumePath, sizeof setting->volumePath);
  setting->onVolume = found == 1;
  VOLUME_PATH_INFO volume;
  setting->external = *setting->volumePath && VolumePathParseEx(setting->volumePath, &volume) == 0 &&
                      volume.type & (VOLUME_USB | VOLUME_SATA);
  return found;
}

int TEBOServiceShareIDGetByShareName(const char *share) {
  const auto has = [&](const ServiceData &data) { return share && strcmp(data.link, share) == 0; };
  const auto *found = std::find_if(std::begin(kData), std::end(kData), has);
  return static_cast<int>(found - kData) + kFirstService;
}

int TEBOServiceIDGet(const char *name) {
  if (INVALID(!name || !*name)) return 0;
  for (const int id : {SERVICE_DATA_WEB, SERVICE_DATA_PHOTO, SERVICE_DATA_VIDEO, SERVICE_DATA_MUSIC,
                       SERVICE_DATA_SURVEILLANCE, SERVICE_DATA_HOMES}) {
    TEBO_SERVICE_SETTING setting;
    if (strcasecmp(name, kData[id - 1].share) == 0)
      return TEBOServiceSettingGet(id, &setting) >= 0 && setting.supported ? id : 0;
  }
  return 0;
}
