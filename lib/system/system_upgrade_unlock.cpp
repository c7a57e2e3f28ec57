#include "common/common.h"

#include <tebosdk/system.h>

int TLIBSysUpgradeLock() {
  int lock = -1;
  TLIBCFileLockByFile("/tmp/upgpxmlock", 1, &lock, -1);
  return lock;
}

int TLIBSysUpgradeUnlock(int lock) {
  if (INVALID(lock < 0)) return 0;
  return close(lock) == 0;
}

int TLIBSysIsUpgrade() {
  const int lock = TLIBSysUpgradeLock();
  if (lock < 0) return 1;
  TLIBSysUpgradeUnlock(lock);
  return 0;
}
