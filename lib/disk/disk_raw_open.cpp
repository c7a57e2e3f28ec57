#include "common/common.h"

#include <sys/sysmacros.h>
#include <tebosdk/disk.h>

static bool IsDiskMajor(unsigned int number) {
  return number == 3 || number == 8 || number == 22 || number == 33 || number == 34 || number == 56 || number == 57 ||
         (number >= 65 && number <= 71) || (number >= 88 && number <= 91) || (number >= 128 && number <= 135);
}

int TEBOIDiskRawOpen(const char *path) {
  const AsRoot root;
  constexpr int kNoDisk = 0x16;
  if (INVALID(!path)) return -1;
  struct stat node;
  Fd disk = Open(path, O_RDONLY | O_NONBLOCK);
  if (!disk) return RECORD(kErrSocket);
  if (fstat(disk.Get(), &node) != 0) return RECORD(kErrStat);
  if (!S_ISBLK(node.st_mode) || !IsDiskMajor(major(node.st_rdev))) return RECORD(kNoDisk);
  return disk.Release();
}
