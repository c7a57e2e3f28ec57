#include "common/common.h"

#include <set>

#include "common/spaces/identity.h"
#include "common/spaces/renew_layers.h"
#include "volume/volume_internal.h"
#include "volume/volume_space.h"

// The place is what its disks say, which may come from anywhere.
static bool IsPlaceOfVolume(const char *path) {
  VOLUME_PATH_INFO volume;
  return VolumePathParseEx(path, &volume) == 0 && volume.type & (VOLUME_INTERNAL | VOLUME_X) &&
         strcmp(volume.root, path) == 0 && !strchr(path, '.');  // of a snapshot
}

void TEBOVolumeMountAll() {
  Spaces spaces;
  if (TEBOSpaceInfoEnum(SPACE_REF_VOLUME, Out(spaces)) < 0) LOG(LOG_ERR, "Fail to enum volume");
  std::set<std::string_view> taken;  // also by one that can't be mounted now: what is shared there is its own
  for (SPACE_INFO *space = spaces.get(); space; space = space->next) {
    RenewLayers(*space);
    const std::string device = DeviceOfSpace(*space);
    if (!IsPlaceOfVolume(space->reference))
      LOG(LOG_ERR, "No volume is mounted on [%s]", space->reference);
    else if (RefuseOtherSpace(*space) < 0 || !taken.insert(space->reference).second ||
             VolumeMount(device.c_str(), space->reference) < 0)
      LOG(LOG_ERR, "Fail to mount [%s] on [%s]", device.c_str(), space->reference);
  }
}

void TEBOVolumeUnmountAll() {
  const Volumes volumes(TEBOMountVolInfoEnum(0, 1));
  for (const MOUNT_VOL_INFO *volume = volumes.get(); volume; volume = volume->next)
    if (VolumeUnmount(volume->path) < 0) LOG(LOG_ERR, "failed to unmount volume [%s]", volume->path);
}
