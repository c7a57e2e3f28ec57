#include "common/common.h"

#include <tebosdk/home.h>

#include "common/folders.h"
#include "common/samba/shares_to_read.h"
#include "user/user_internal.h"

std::string HomeOf(std::string_view name) {
  return Format("%s/%.*s", kLocalHomes, static_cast<int>(name.size()), name.data());
}

bool HomesAreOn() { return TLIBCFileCheckKeyValue(kSettings, "userHomeEnable", "yes", 0) == 1; }

HomesFolder::HomesFolder() {
  const KeepRecord keep;
  Share share;
  int isLocked = 0;
  if (lock_.Code() || access(kHomesMove, F_OK) == 0) return;
  if (TEBOShareGet("homes", Out(share)) < 0) {
    isAway_ = TLIBCErrGet() != kErrNoSuchShare;
  } else if (TLIBShareIsEncryptedGet(share.get(), &isLocked) == 0 && !isLocked) {
    path_ = share->szPath;
    folder_ = Open(share->szPath, O_PATH | O_DIRECTORY);
    isAway_ = !folder_;
  }
}

Fd OpenHome(const HomesFolder &homes, const std::string &name) {
  const Fd entry(openat(homes.Folder().Get(), name.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
  struct stat status;
  char target[PATH_MAX] = "";
  if (!entry || fstat(entry.Get(), &status) != 0) return Fd();
  const bool isLink =
      S_ISLNK(status.st_mode) && status.st_uid == 0 && readlinkat(entry.Get(), "", target, sizeof target - 1) > 0;
  const char *const folder = isLink ? target : ".";
  Fd home(openat(isLink ? homes.Folder().Get() : entry.Get(), folder, O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  if (!home && isLink && errno == ENOENT) errno = ENODEV;  // its volume is away
  return home;
}

bool IsHomeAway(const HomesFolder &homes, const std::string &name) {
  return homes.IsAway() || (homes.Folder() && !OpenHome(homes, name) && errno != ENOENT && errno != ENOTDIR);
}

bool CanMoveHome(const HomesFolder &homes, const char *from, const char *to) {
  struct stat old, taken;
  if (!homes.Folder() || fstatat(homes.Folder().Get(), from, &old, AT_SYMLINK_NOFOLLOW) != 0) return true;
  return fstatat(homes.Folder().Get(), to, &taken, AT_SYMLINK_NOFOLLOW) != 0 ||
         (taken.st_ino == old.st_ino && taken.st_dev == old.st_dev);  // the same name in another case
}

void WaitForHomes() {
  const KeepRecord keep;
  const HomesLock lock(5);
  TEBOServiceUserHomeIsEnabled(AUTH_LOCAL, nullptr);  // finishes a move that was cut off
}

void UnmountFromHome(const char *name) {
  if (IsEntryName(name) && TEBOFSISORemoteUnmount(HomeOf(name).c_str(), kMountedByUsers, 1) < 0)
    LOG(LOG_ERR, "Fail to unmount iso/remote mount points of %s", name);
}
