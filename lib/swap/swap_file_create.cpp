#include "common/common.h"

#include <linux/fs.h>
#include <sys/ioctl.h>
#include <tebosdk/swap.h>

// Fills a new file that only root can read: whatever a process had in memory will stand there.
static bool Fill(const char *path, int mebibytes) {
  const Fd file = Open(path, O_WRONLY | O_CREAT | O_EXCL, 0600);
  if (!file || fchmod(file.Get(), 0600) != 0) return false;
  int flags = FS_NOCOW_FL;
  ioctl(file.Get(), FS_IOC_SETFLAGS, &flags);  // btrfs swaps only to files that it writes in place
  const std::string zeros(1 << 20, '\0');
  for (int i = 0; i < mebibytes; i++)
    if (!WriteAll(file.Get(), zeros)) return false;
  return fsync(file.Get()) == 0;
}

int TEBOSwapFileCreate(const char *path, int mebibytes) {
  const AsRoot root;
  if (!path || mebibytes < 1) return FAIL(kErrBadParameter, "Bad parameters");
  if (TEBOIsSwapEnable(path)) return FAIL(kErrExists, "%s is in use", path);
  struct stat old;
  if (lstat(path, &old) == 0 && (!S_ISREG(old.st_mode) || unlink(path) != 0))
    return FAIL(kErrExists, "%s can't be replaced", path);
  const Arguments command = {"/sbin/mkswap", path};
  if (!Fill(path, mebibytes))
    FAIL(errno == ENOSPC ? kErrNoSpace : kErrWrite, "Failed to write %d MiB to %s, errno=%m", mebibytes, path);
  else if (const int status = Run(command); status != 0)
    FAIL(kErrCommand, "Failed to '%s', WEXITSTATUS(r) = %d", CommandLine(command).c_str(), status);
  else
    return 0;
  unlink(path);
  return -1;
}
