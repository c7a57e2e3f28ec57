#include "common/common.h"

#include <tebosdk/ea.h>

#include "common/tree.h"
#include "ea/ea_internal.h"

static int Remove(int folder, const std::string &path) {
  if (unlinkat(folder, folder == AT_FDCWD ? path.c_str() : BaseName(path), 0) == 0 || errno == ENOENT) return 0;
  return FAIL(kErrUnlink, "Fail to remove %s. %m", path.c_str());
}

int TEBOEARemove(const char *path, int type, const TEBO_EA_INDEX *) {
  if (INVALID(!path || !*path)) return -1;
  if (EAIsAppleDouble(type) && Remove(AT_FDCWD, EAAppleDoublePath(path)) < 0) return -1;
  const std::string place = EAFolder(path);
  const Fd folder = EAOpenFolder(place);
  if (!folder && (errno == ENOENT || errno == ENOTDIR)) return 0;
  if (!folder) return FAIL(kErrOpen, "Failed to open %s. %m", place.c_str());
  for (const char *stream : kEAStreams)
    if (Remove(folder.Get(), EAStreamPath(path, stream)) < 0) return -1;
  if (RemoveTree(folder.Get(), BaseName(EAStreamFolder(path))) < 0) return -1;
  rmdir(place.c_str());  // only when it was the last one's
  return 0;
}
