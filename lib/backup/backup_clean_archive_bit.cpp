#include "common/common.h"

#include <tebosdk/backup.h>

static constexpr int kClearArchiveBit = 0x201;  // a command of the appliance's kernel

int TEBOBackupCleanFileArchiveBit(const char *file) {
  if (INVALID(!file)) return -1;
  const Fd fd = Open(file, O_RDONLY | O_NONBLOCK);  // a FIFO of a user's holds nobody up
  if (!fd) return FAIL(kErrOpen, "open() failed!! szFile=[%s], errno=[%d/%m]", file, errno);
  fcntl(fd.Get(), kClearArchiveBit);
  return 0;
}

int TEBOBackupCleanDirArchiveBit(const char *folder) {
  if (INVALID(!folder)) return -1;
  const Fd fd = Open(folder, O_RDONLY | O_DIRECTORY);
  if (!fd) return FAIL(kErrOpen, "opendir() failed!! szDir=[%s], errno=[%d/%m]", folder, errno);
  fcntl(fd.Get(), kClearArchiveBit);
  return 0;
}
