/*
 * Takes away the limits of the listed users by setting them to 0, which the kernel reads as no
 * limit, on one device or on the writable volumes that are neither Btrfs nor ZFS. A user or volume
 * that fails doesn't keep the others from their turn, but the result tells of it.
 */
#include "common/common.h"

#include <tebosdk/fs.h>

#include "common/volumes/volumes.h"
#include "quota/quota_internal.h"

int TEBOQuotaClean(PTLIBSZLIST users, const char *device) {
  if (!users || !device) return RECORD(kErrBadParameter);
  int result = 0;
  constexpr float kNone = 0;
  for (int i = 0; i < users->count; i++)
    if (TEBOQuotaSet(users->items[i], device, &kNone, 0) < 0)
      result = FAILED_BY("failed to clean quota of user [%s] in [%s]", users->items[i], device);
  // The loop passes 0 for sync, so the quotas are written out once here and not once for each
  // user.
  if (TEBOQuotaSync(0, device) < 0) return FAILED_BY("failed to sync quota of [%s]", device);
  return result;
}

int TEBOQuotaCleanAllVols(PTLIBSZLIST users) {
  if (!users) return RECORD(kErrBadParameter);
  const auto volumes = ReadVolumes();
  if (!volumes) return -1;
  int result = 0;
  for (const MOUNT_VOL_INFO *volume = volumes->get(); volume; volume = volume->next)
    if (volume->writable && volume->fsType != FS_BTRFS && volume->fsType != FS_ZFS &&
        TEBOQuotaClean(users, volume->device) < 0)
      result = FAILED("Failed to clean quota on %s, errno=0x%X", volume->device, TLIBCErrGet());
  return result;
}
