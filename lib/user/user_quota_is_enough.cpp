#include "common/common.h"

#include <sys/quota.h>
#include <tebosdk/volume.h>

#include "user/user_internal.h"

int TEBOUserQuotaIsEnough(uint32_t uid, const char *path, uint64_t size) {
  if (INVALID(!path || size > INT64_MAX)) return 0;
  VOLUME_PATH_INFO volume;
  if (VolumePathParseEx(path, &volume) < 0) return FAIL(kErrTooSmall, "Fail to parse volume path from [%s]", path), 0;
  if (volume.type & (VOLUME_USB | VOLUME_SATA)) return 1;
  MOUNT_VOL_INFO mounted;
  if (TEBOMountVolInfoGet(volume.root, &mounted) < 0)
    return FAILED_BY("Fail to get mount volume info of path [%s].", volume.root), 0;
  const AsRoot root;  // the caller may be another user
  dqblk quota;
  if (quotactl(QCMD(Q_GETQUOTA, USRQUOTA), mounted.device, static_cast<int>(uid), reinterpret_cast<char *>(&quota)) !=
          0 ||
      quota.dqb_bhardlimit == 0)
    return 1;
  return quota.dqb_bhardlimit * 1024 >= size + quota.dqb_curspace;
}
