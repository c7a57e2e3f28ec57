#include "common/common.h"

#include <tebosdk/disk.h>

int DiskPartitionNumRemove(const char *path, char *disk, int size) {
  if (!path || !disk || size <= 0) {
    LOG(LOG_DEBUG, "Bad parameters");
    return RECORD(kErrBadParameter);
  }
  if (!CopyText(disk, static_cast<size_t>(size), std::string_view(path, strcspn(path, "0123456789")))) {
    return FAIL(kErrFailure, "buffer size of szDiskPath should be longer than string length of szPartPath");
  }
  return 0;
}
