// Stands in for the firmware's library of service shares.
#include <tebosdk/error.h>
#include <tebosdk/share.h>

#include <limits.h>

#include "base/failure.h"
#include "base/system.h"
#include "teboshare.h"

namespace {

struct Close {
  void operator()(TEBOSHARE_DB *db) const { TEBOShareDBClose(db); }
};

template <class Change>
int ChangeShares(const Change &change) {
  if (TLIBCFileLock(LOCK_SHARE | TLIBC_LOCK_EXCLUSIVE, 5) < 0) return RECORD(TLIBC_ERR_LOCK);
  int result = -1;
  {
    const std::unique_ptr<TEBOSHARE_DB, Close> db(TEBOShareDBOpen());
    if (db) result = change(db.get());
  }
  TLIBCFileUnlock(LOCK_SHARE);
  return result;
}

// Who was killed may have given up the old folder, on a volume that is there, and not said where the new one is.
bool IsMoved(const std::string &old, const std::string &target) {
  struct stat system, volume, share;
  return stat("/", &system) == 0 && stat(old.substr(0, old.rfind('/')).c_str(), &volume) == 0 &&
         volume.st_dev != system.st_dev && lstat(old.c_str(), &share) != 0 && errno == ENOENT &&
         lstat(target.c_str(), &share) == 0 && S_ISDIR(share.st_mode);
}

}  // namespace

int TEBOShareDefaultShareCreate(const char *name, const char *path) {
  if (!name || !BlTLIBIsShareName(name) || !path || *path != '/') return RECORD(TLIBC_ERR_BAD_PARAMETER);
  return ChangeShares([&](TEBOSHARE_DB *db) -> int {
    Heap<TEBOSHARE> old;
    TEBOSHARE *found = nullptr;
    const bool exists = TEBOShareDBGet(db, name, &found) == 0;
    old.reset(found);
    if (exists) return RECORD(kErrShareExists);
    if (TEBOShareSetDestFolder(path, 1, 0777) < 0) return -1;
    const TEBOSHARE share = {.szName = name, .szPath = path, .szReadWrite = "@administrators", .browseable = 1};
    if (TEBOShareDBSet(db, nullptr, &share) < 0) return -1;
    if (TEBOShareDBDump(db) == 0) return 0;
    const int code = TLIBCErrGet();
    TEBOShareDBDelete(db, name);
    return RECORD(code);
  });
}

int TEBOShareMove(const char *name, const char *volume, uint32_t, uint32_t) {
  TEBOSHARE *found = nullptr;
  if (!name || !volume || TEBOShareGet(name, &found) < 0) return -1;
  const Heap<TEBOSHARE> share(found);
  const std::string target = std::string(volume) + '/' + share->szName;
  if (target == share->szPath) return 0;
  const std::string old = share->szPath;
  if (!IsMoved(old, target) && ShareMove(old.c_str(), target.c_str(), SHARE_MOVE_BOTH, nullptr) < 0) return -1;
  return ChangeShares([&](TEBOSHARE_DB *db) {
    TEBOSHARE moved = *share;
    moved.szPath = target.c_str();
    return TEBOShareDBSet(db, name, &moved) < 0 ? -1 : TEBOShareDBDump(db);
  });
}
