#include "common/common.h"

#include "volume/volume_internal.h"
#include "volume/volume_space.h"

void TEBOVolumeMountAll() {
  Spaces spaces;
  if (TEBOSpaceInfoEnum(SPACE_REF_VOLUME, Out(spaces)) < 0) LOG(LOG_ERR, "Fail to enum volume");
  for (const SPACE_INFO *space = spaces.get(); space; space = space->next) {
    const std::string device = DeviceOfSpace(*space);
    if (VolumeMount(device.c_str(), space->reference) < 0)
      LOG(LOG_ERR, "Fail to mount [%s] on [%s]", device.c_str(), space->reference);
  }
}

void TEBOVolumeUnmountAll() {
  const Volumes volumes(TEBOMountVolInfoEnum(0, 1));
  for (const MOUNT_VOL_INFO *volume = volumes.get(); volume; volume = volume->next)
    if (VolumeUnmount(volume->path) < 0) LOG(LOG_ERR, "failed to unmount volume [%s]", volume->path);
}
