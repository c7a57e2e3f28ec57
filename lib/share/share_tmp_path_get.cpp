#include "common/common.h"

#include <tebosdk/volume.h>

#include "share/share_internal.h"

int TEBOShareTmpPathGet(const char *path, char *folder, int size) {
  if (!path || !folder || size < 1) return RECORD(kErrBadParameter);
  char bin[PATH_MAX];
  if (TEBOShareBinPathGet(path, bin, sizeof bin) < 0) return FAILED("Fail to get sharebin path from [%s]", path);
  const std::string tmp = std::string(bin) + "/@tmp";
  if (VolumeCreateTmpDir(bin) < 0) return FAIL(kErrWrite, "Failed to mkdir, path=%s\n", tmp.c_str());
  return CopyText(folder, static_cast<size_t>(size), tmp) ? 0 : RECORD(kErrBufferTooSmall);
}
