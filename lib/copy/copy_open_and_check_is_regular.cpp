#include "common/common.h"

#include "copy/copy_internal.h"

Fd OpenWithoutWaiting(int folder, const char *name, int flags, mode_t mode) {
  Fd file(openat(folder, name, flags | O_NONBLOCK | O_CLOEXEC, mode));
  if (file || errno != EAGAIN) return file;
  // A file that a file server has lent to a client: that is worth waiting for.
  struct stat status;
  const Fd here(openat(folder, name, O_PATH | O_CLOEXEC | (flags & O_NOFOLLOW)));
  if (!here || fstat(here.Get(), &status) != 0 || !S_ISREG(status.st_mode)) return errno = EAGAIN, Fd();
  return Open(Reach(here.Get()).c_str(), flags & ~(O_NOFOLLOW | O_CREAT | O_EXCL));
}

int TEBOCopyOpenAndCheckIsRegular(const char *path, int flags, mode_t mode, struct stat *status, TLIBCSTAT *record) {
  if (!path || (!status && !record)) return RECORD(kErrBadParameter);
  Fd fd = OpenWithoutWaiting(AT_FDCWD, path, flags, mode);
  if (!fd) return RECORD(kErrOpen);
  if ((status ? fstat(fd.Get(), status) : TLIBCFileFStat(fd.Get(), 0xB, record)) != 0)
    return FAIL(kErrStat, "stat src: [%s] [(%d)%m]", path, errno);
  if (S_ISREG(status ? status->st_mode : record->mode)) return fd.Release();
  errno = EINVAL;
  return -1;
}
