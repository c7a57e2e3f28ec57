#include "common/common.h"

#include <tebosdk/share.h>

#include "wins/wins_internal.h"

int TEBOWinsSetSectionKey(const char *section, const char *key, const char *value) {
  if (INVALID(!section || !key || !value)) return -1;
  const FileLock lock(LOCK_SHARE | TLIBC_LOCK_EXCLUSIVE, 10);
  if (!lock) return FAIL(kErrLock, "Failed to lock file.");
  StringHash pairs;
  if (!pairs) return FAIL(kErrFailure, "Failed to malloc hash.");
  if (TEBOShareRSectionGet(section, &pairs.get) < 0) return FAILED_BY("TEBOShareRSectionGet failed");
  if (!pairs.Set(key, value)) return RECORD(kErrNoMemory);
  return TEBOShareRSectionSet(section, pairs.get) < 0 ? FAILED_BY("TEBOShareRSectionSet failed") : 0;
}
