// Where the data of services lies, and on which volume new data could.
#include "common/common.h"

#include <tebosdk/fs.h>

#include "common/folders.h"
#include "servicedata/servicedata_internal.h"

namespace {

uint32_t TypesFor(const TEBO_SERVICE_SETTING &setting) {
  return setting.volumeTypes ? setting.volumeTypes : uint32_t{VOLUME_INTERNAL};
}

bool Suits(const MOUNT_VOL_INFO &volume, const TEBO_SERVICE_SETTING &setting) {
  return volume.mounted && volume.writable && static_cast<uint32_t>(volume.type) & TypesFor(setting) &&
         !(setting.skipFs && FSIsMatchSkipFS(volume.fsType, static_cast<unsigned>(setting.skipFs)) == 1);
}

// The given ones, or all.
MOUNT_VOL_INFO *Take(MOUNT_VOL_INFO *given, const TEBO_SERVICE_SETTING &setting, bool withCluster, Volumes *own) {
  if (!given) own->reset(TEBOMountVolAllEnum(0, static_cast<int>(TypesFor(setting)), withCluster));
  return given ? given : own->get();
}

}  // namespace

std::string FolderOfVolume(const std::string &volume, int type) {
  return TLIBCIsJackBrick() && type & (VOLUME_USB | VOLUME_SATA) ? volume + "/@sharebin" : volume;
}

int TEBOServiceVolumeGetbyShare(const char *name, char *buffer, int size) {
  if (INVALID(!name || !*name || !buffer || size < 1)) return -1;
  Share share;
  if (TEBOShareGet(name, Out(share)) < 0) return TLIBCErrGet() == kErrNoSuchShare ? 0 : -1;
  VOLUME_PATH_INFO volume;
  if (VolumePathParseEx(share->szPath, &volume) < 0) return FAILED("Fail to parse volume path of [%s]", share->szPath);
  return CopyText(buffer, static_cast<size_t>(size), volume.root) ? 1 : int{RECORD(kErrBufferTooSmall)};
}

int TEBOServiceDataSearch(MOUNT_VOL_INFO *volumes, const TEBO_SERVICE_SETTING *setting, char *buffer, int size) {
  const AsRoot root;
  if (INVALID(!setting || !*setting->sharePath || !buffer || size < 1)) return -1;
  if (setting->shareKind == SERVICE_DATA_IN_SHARE) return TEBOServiceVolumeGetbyShare(setting->sharePath, buffer, size);
  Volumes own;
  for (const MOUNT_VOL_INFO *volume = Take(volumes, *setting, true, &own); volume; volume = volume->next)
    if (Suits(*volume, *setting) && IsFolder(FolderOfVolume(volume->path, volume->type) + '/' + setting->sharePath))
      return CopyText(buffer, static_cast<size_t>(size), volume->path) ? 1 : int{RECORD(kErrBufferTooSmall)};
  return 0;
}

int TEBOServiceVolumePolicy(const MOUNT_VOL_INFO *volume) {
  if (INVALID(!volume)) return 0;
  return (volume->type != VOLUME_INTERNAL && volume->type != VOLUME_X) || TLIBCSupportGet("supportraidcross") ||
         volume->container == VOLUME_CNR_INTERNAL;
}

int TEBOServiceNewVolumeDecideWithVol(MOUNT_VOL_INFO *volumes, const TEBO_SERVICE_SETTING *setting, char *buffer,
                                      int size) {
  if (INVALID(!setting || !buffer || size < 1)) return -1;
  // Data that can't be looked for may be somewhere: a second place would hide it.
  const int found = TEBOServiceDataSearch(volumes, setting, buffer, size);
  if (found != 0) return found;
  Volumes own;
  const bool withCluster = !(setting->noCluster && setting->shareKind == SERVICE_DATA_IN_SHARE);
  for (const MOUNT_VOL_INFO *volume = Take(volumes, *setting, withCluster, &own); volume; volume = volume->next)
    if (Suits(*volume, *setting) && TEBOServiceVolumePolicy(volume))
      return CopyText(buffer, static_cast<size_t>(size), volume->path) ? 1 : int{RECORD(kErrBufferTooSmall)};
  return RECORD(kErrNoVolume), 0;
}

int TEBOServiceNewVolumeDecide(const TEBO_SERVICE_SETTING *setting, char *buffer, int size) {
  return TEBOServiceNewVolumeDecideWithVol(nullptr, setting, buffer, size);
}

int TEBOServiceIsOnVolume(int id, const char *volume) {
  TEBO_SERVICE_SETTING setting;
  if (INVALID(!volume || !*volume)) return -1;
  const int linked = TEBOServiceSettingGet(id, &setting);
  if (linked < 0 && TLIBCErrGet() == kErrBadParameter) return FAILED_BY("Failed to get service info : id=%d", id);
  const std::string_view root = WithoutSlash(volume);
  char path[PATH_MAX];
  const int found = setting.shareKind == SERVICE_DATA_IN_SHARE
                        ? TEBOServiceVolumeGetbyShare(setting.sharePath, path, sizeof path)
                        : linked;
  if (found < 0) return FAILED_BY("Failed to get the volume of service: share name = %s", setting.share);
  if (found == 1) return root == (setting.shareKind == SERVICE_DATA_IN_SHARE ? path : setting.volumePath);
  return root == setting.volumePath ? 2 : 0;
}

int TEBOServiceGetbyVolume(int *ids, int *count, const char *volume) {
  if (INVALID(!volume || !*volume || !count || *count < 0 || (!ids && *count != 0))) return -1;
  const int most = std::exchange(*count, 0);
  for (int id = kFirstService; id <= kLastService; id++) {
    const int is = TEBOServiceIsOnVolume(id, volume);
    if (is < 0) FAILED_BY("Failed to check if service %d is on volume : path=%s", id, volume);
    if (is <= 0) continue;
    if (ids && *count == most) return FAIL(kErrListFull, "service count is not enough when count service %d", id);
    if (ids) ids[*count] = id;
    ++*count;
  }
  return 0;
}
