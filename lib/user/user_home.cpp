#include <tebosdk/share.h>

#include "common/folders.h"
#include "user/user_internal.h"

std::string HomeOf(std::string_view name) {
  return Format("%s/%.*s", kLocalHomes, static_cast<int>(name.size()), name.data());
}

bool HomesAreOn() { return TLIBCFileCheckKeyValue(kSettings, "userHomeEnable", "yes", 0) == 1; }

HomesFolder FindHomes() {
  const KeepRecord keep;
  Owned<TEBOSHARE, TEBOShareFree> share;
  int isLocked = 0;
  HomesFolder homes;
  if (TEBOShareGet("homes", Out(share)) < 0) {
    homes.isAway = TLIBCErrGet() != kErrNoSuchShare;
    return homes;
  }
  homes.path = share->szPath;
  if (access(kHomesMove, F_OK) != 0 && TLIBShareIsEncryptedGet(share.get(), &isLocked) == 0 && !isLocked)
    homes.folder = Open(share->szPath, O_PATH | O_DIRECTORY);
  homes.isAway = !homes.folder;
  return homes;
}

bool CanMoveHome(const HomesFolder &homes, const char *from, const char *to) {
  struct stat old, taken;
  if (!homes.folder || fstatat(homes.folder.Get(), from, &old, AT_SYMLINK_NOFOLLOW) != 0) return true;
  return fstatat(homes.folder.Get(), to, &taken, AT_SYMLINK_NOFOLLOW) != 0 ||
         (taken.st_ino == old.st_ino && taken.st_dev == old.st_dev);  // the same name in another case
}

void UnmountFromHome(const char *name) {
  if (IsEntryName(name) && TEBOFSISORemoteUnmount(HomeOf(name).c_str(), kMountedByUsers, 1) < 0)
    LOG(LOG_ERR, "Fail to unmount iso/remote mount points of %s", name);
}
