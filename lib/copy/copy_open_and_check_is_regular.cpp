#include "common/common.h"

#include <tebosdk/copy.h>

int TEBOCopyOpenAndCheckIsRegular(const char *path, int flags, mode_t mode, struct stat *status, TLIBCSTAT *record) {
  if (!path || (!status && !record)) return RECORD(kErrBadParameter);
  Fd fd = Open(path, flags, mode);
  if (!fd) return RECORD(kErrOpen);
  if ((status ? fstat(fd.Get(), status) : TLIBCFileFStat(fd.Get(), 0xB, record)) != 0)
    return FAILED("stat src: [%s] [(%d)%m]", path, errno);
  if (S_ISREG(status ? status->st_mode : record->mode)) return fd.Release();
  errno = EINVAL;
  return -1;
}
