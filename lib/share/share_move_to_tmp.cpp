#include "common/common.h"

#include <tebosdk/ea.h>
#include <tebosdk/volume.h>

#include "common/draft.h"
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
  std::string discarded;
  int result = -1;
  errno = EEXIST;
  for (time_t mark = time(nullptr), last = mark + 100; result != 0 && errno == EEXIST && mark < last; mark++) {
    discarded = Format("%s/%s.%lld", tmp, BaseName(name), static_cast<long long>(mark));
    result = RenameToNew(AT_FDCWD, name, AT_FDCWD, discarded);
  }
  if (result != 0)
    return FAIL(errno == EROFS ? kErrReadOnly : kErrMove, "Failed to move %s to %s, errno=%m", path, discarded.c_str());
  constexpr TEBO_EA_INDEX kNone = {};
  if (TEBOEARename(name.c_str(), discarded.c_str(), -1, &kNone) < 0)
    FAILED_BY("Fail to move the EA of %s to %s.", path, discarded.c_str());
  return CopyText(buffer, static_cast<size_t>(size), discarded) ? 0 : RECORD(kErrBufferTooSmall);
}
