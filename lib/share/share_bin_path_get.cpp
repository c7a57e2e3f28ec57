#include "common/common.h"

#include <tebosdk/volume.h>

#include "share/share_internal.h"

int TEBOShareBinPathGet(const char *path, char *folder, int size) {
  const AsRoot asRoot;
  if (!path || !folder || size < 1) return RECORD(kErrBadParameter);
  VOLUME_PATH_INFO volume;
  if (VolumePathParseEx(path, &volume) < 0) return FAILED("Fail to parse volume path of [%s]", path);
  struct stat status;
  if (stat(volume.root, &status) != 0) return RECORD(kErrNoVolume);
  std::string bin = volume.root;
  if (TLIBCIsJackBrick() && (volume.type == VOLUME_USB || volume.type == VOLUME_SATA)) {
    bin.append("/") += kShareBin;
    const bool made = mkdir(bin.c_str(), 0777) == 0;
    // The disk may come from anywhere, with a link that leads out of it.
    if (!made && (errno != EEXIST || lstat(bin.c_str(), &status) != 0 || !S_ISDIR(status.st_mode)))
      return FAIL(kErrWrite, "Failed to mkdir, path=%s", bin.c_str());
  }
  return CopyText(folder, static_cast<size_t>(size), bin) ? 0 : RECORD(kErrBufferTooSmall);
}
