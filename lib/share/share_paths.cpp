#include "common/common.h"

#include <tebosdk/volume.h>

#include "share/share_internal.h"

int TEBOSharePathGet(const char *name, char *path, size_t size) {
  if (!name || !path || size < 1) return RECORD(kErrBadParameter);
  Share share;
  if (TEBOShareGet(name, Out(share)) < 0) return -1;
  if (!*share->szPath) return FAILED("Cannot get the path of %s.", name);
  return CopyText(path, size, share->szPath) ? 0 : RECORD(kErrBufferTooSmall);
}

int TEBOShareVolPathGet(const char *path, char *volumePath, size_t size) {
  if (INVALID(!path || !volumePath || size < 1)) return -1;
  VOLUME_PATH_INFO volume;
  if (VolumePathParseEx(path, &volume) < 0) return RECORD(kErrTooSmall);
  return CopyText(volumePath, size, volume.root) ? 0 : RECORD(kErrBufferTooSmall);
}

int TLIBShareEncryptPathGet(const char *sharePath, char *path, size_t size) {
  if (!sharePath || !path || size < 1) return RECORD(kErrBadParameter);
  const char *slash = strrchr(sharePath, '/');
  if (!slash) return FAIL(kErrTooSmall, "[%s] path error", sharePath);
  const std::string folder(sharePath, slash);
  return CopyText(path, size, folder + "/@" + (slash + 1) + "@") ? 0 : RECORD(kErrFailure);
}

int SDKICheckFolderState(const char *path) {
  if (!path || *path != '/' || !path[1]) return RECORD(kErrBadParameter);
  struct stat status;
  if (stat(path, &status) == 0) return S_ISDIR(status.st_mode);
  return errno == ENOENT ? 0 : -1;
}
