#include "common/common.h"

#include <tebosdk/volume.h>

#include "common/moves/move_place.h"
#include "share/share_internal.h"

int TEBOShareMove2Tmp(const char *path, char *buffer, int size) {
  const AsRoot asRoot;
  if (!path || !buffer || size < 0) return RECORD(kErrBadParameter);
  VOLUME_PATH_INFO volume;
  if (VolumePathParseEx(path, &volume) < 0) return RECORD(kErrBadPath);
  char tmp[PATH_MAX];
  if (TEBOShareTmpPathGet(volume.root, tmp, sizeof tmp) < 0) {
    const int code = errno == ENOSPC ? kErrNoSpace : errno == EROFS ? kErrReadOnly : kErrMakeFolder;
    return FAIL(code, "Failed to make the tmp folder of %s, errno=%d/%m", volume.root, errno);
  }
  std::string name = path;
  while (name.ends_with('/')) name.pop_back();
  const std::string discarded = SetAside(name, std::string(tmp) + "/" + BaseName(name));
  if (discarded.empty())
    return FAIL(errno == EROFS ? kErrReadOnly : kErrMove, "Failed to move %s to %s, errno=%m", path, tmp);
  return CopyText(buffer, static_cast<size_t>(size), discarded) ? 0 : RECORD(kErrBufferTooSmall);
}
