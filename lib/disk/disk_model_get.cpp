#include "common/common.h"

#include <tebosdk/disk.h>

int TEBOLnxDiskGetModel(const char *path, char *model, size_t size) {
  if (!path || !model || size == 0) return FAIL(kErrBadParameter, "Bad parameters.");
  const AsRoot root;
  if (!Open(path, O_RDONLY)) return FAIL(kErrOpen, "Failed to open %s. %d (%s)", path, errno, strerror(errno));
  const std::string file = Format("/sys/block/%s/device/model", BaseName(path));
  const auto text = ReadFirstLine(file);
  if (!text) return FAIL(kErrRead, "Failed to open %s", file.c_str());
  return CopyText(model, size, *text) ? 0 : RECORD(kErrFailure);
}
