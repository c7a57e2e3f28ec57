/*
 * Cuts a path down to the root of its volume, finds that root's mount record and returns its
 * writable flag, with 0 also for every failure.
 */
#include "common/common.h"

#include <tebosdk/volume.h>

int TEBOVolumeIsWritable(const char *path) {
  if (!path) return RECORD(kErrBadParameter), 0;
  VOLUME_PATH_INFO volume;
  if (VolumePathParseEx(path, &volume) < 0) return FAIL(kErrTooSmall, "Fail to parse volume path from [%s]", path), 0;
  MOUNT_VOL_INFO info{};
  if (TEBOMountVolInfoGet(volume.root, &info) < 0)
    return FAILED_BY("Fail to get mount volume info of path [%s].", path), 0;
  return info.writable;
}
