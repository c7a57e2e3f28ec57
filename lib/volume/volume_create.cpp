#include "common/common.h"

#include <tebosdk/fs.h>
#include <tebosdk/ssdcache.h>
#include <tebosdk/volume.h>

#include "common/spaces/identity.h"
#include "volume/volume_space.h"

int TEBOVolumeCreateFS(SPACE_INFO *space, int fsType) {
  if (!space || fsType < 0 || fsType > FS_ZFS) return RECORD(kErrBadParameter);
  if (RefuseOtherSpace(*space) < 0) return -1;
  // It couldn't be mounted, and blocks of the old one would come back into it.
  if (!TEBOSpaceCanEnable(space->reference))
    return FAIL(kErrNotReady, "%s lacks what is on its SSD cache", space->reference);
  if (fsType == FS_ZFS) return TEBOZFSVolumeCreate(DeviceOfSpace(*space).c_str(), space->reference);
  constexpr int kCreate = 1;
  return TEBOVolManageWithTempDev(space, kCreate, fsType);
}

int TEBOVolumeCreate(SPACE_INFO *space, int fsType) {
  if (!space) return RECORD(kErrBadParameter);
  if (fsType == FS_DEFAULT) fsType = TEBOFSDefaultTypeGet();
  if (TEBOVolumeCreateFS(space, fsType) < 0 || VolumeMount(DeviceOfSpace(*space).c_str(), space->reference) < 0)
    return -1;
  if (fsType != FS_BTRFS) return 0;
  const KeepRecord keep;  // without quotas, of which the tool may not know both, the volume is as good
  for (const auto turnOn : {TEBOBtrfsUsrQuotaOn, TEBOBtrfsQuotaOn})
    if (turnOn(space->reference) < 0) LOG(LOG_ERR, "Failed to turn on quota on '%s'", space->reference);
  return 0;
}
