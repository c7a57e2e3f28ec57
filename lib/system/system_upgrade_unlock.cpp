#include "common/common.h"

#include <tebosdk/system.h>

#include "common/tmp_files.h"

static constexpr char kUpgradeLock[] = "/tmp/upgpxmlock";

int TLIBSysUpgradeLock() {
  int lock = -1;
  TLIBCFileLockByFile(kUpgradeLock, 1, &lock, -1);
  return lock;
}

int TLIBSysUpgradeUnlock(int lock) {
  if (INVALID(lock < 0)) return 0;
  return close(lock) == 0;
}

int TLIBSysIsUpgrade() {
  const AsRoot root;
  if (!IsOwnFile(kUpgradeLock)) return 0;  // TLIBSysUpgradeLock doesn't believe in another one either
  const Fd lock = Open(kUpgradeLock, O_RDONLY | O_NOFOLLOW);
  return lock ? IsLocked(lock) : errno != ENOENT;
}
