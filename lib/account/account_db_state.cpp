#include "common/common.h"

#include <tebosdk/account.h>

// Everybody may leave files in /tmp: a database that another user made, or could write to, could give that user any
// identity.
int TEBODbHealthCheck(const char *const *paths) {
  const AsRoot asRoot;
  constexpr off_t kWhole = 8192;
  if (INVALID(!paths)) return 0;
  for (; *paths; paths++) {
    struct stat status;
    if (lstat(*paths, &status) != 0) return FAIL(kErrStat, "stat(%s) failed (errno=%m)", *paths), 0;
    if (!S_ISREG(status.st_mode) || status.st_uid != 0 || (status.st_mode & 022) || status.st_mtime > time(nullptr))
      return LOG(LOG_ERR, "%s is not root's own", *paths), 0;
    if (status.st_size < kWhole)
      return LOG(LOG_ERR, "Wrong size of %s (%lld)", *paths, static_cast<long long>(status.st_size)), 0;
  }
  return 1;
}

int TEBODbSyncTimeCompare(PTLIBCBDB cache, const char *path) {
  const AsRoot root;
  if (INVALID(!cache || !path)) return -1;
  struct stat status;
  if (stat(path, &status) == 0) return TLIBCBdbIsNeedToRebuild(cache, status.st_mtime);
  return RECORD(errno == EACCES   ? kErrPermission
                : errno == ENOMEM ? kErrNoMemory
                : errno == ENOENT ? kErrNotFound
                                  : kErrStat);
}
