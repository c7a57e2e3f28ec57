#include "common/common.h"

#include <tebosdk/disk.h>

int TEBODiskDevicePathGetByIndex(int index, char *path, size_t size) {
  if (!path || size == 0 || index < 1 || index > 702) {
    return FAIL(kErrBadParameter, "out put szDevPath can not be NULL and path length can't be zero");
  }
  const int first = (index - 1) / 26, last = (index - 1) % 26;
  std::string device = "/dev/sd";
  if (first > 0) device += static_cast<char>('a' + first - 1);
  device += static_cast<char>('a' + last);
  return CopyText(path, size, device) ? 0 : RECORD(kErrFailure);
}
