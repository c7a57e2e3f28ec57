#include "common/common.h"

#include <tebosdk/ea.h>

#include "ea/ea_internal.h"

static int Remove(const std::string &path) {
  if (unlink(path.c_str()) == 0 || errno == ENOENT || errno == ENOTDIR) return 0;
  return FAIL(kErrUnlink, "Fail to remove %s. %m", path.c_str());
}

int TEBOEARemove(const char *path, int type, const TEBO_EA_INDEX *) {
  if (INVALID(!path || !*path)) return -1;
  if (EAIsAppleDouble(type) && Remove(EAAppleDoublePath(path)) < 0) return -1;
  const std::string folder = EAFolder(path), streams = EAStreamFolder(path);
  if (access(folder.c_str(), F_OK) != 0) return 0;
  for (const char *stream : kEAStreams)
    if (Remove(EAStreamPath(path, stream)) < 0) return -1;
  if (access(streams.c_str(), F_OK) == 0 && Run({"/bin/rm", "-rf", streams}) != 0)
    return FAIL(kErrUnlink, "Fail to remove %s. %m", streams.c_str());
  rmdir(folder.c_str());  // only when it was the last one's
  return 0;
}
