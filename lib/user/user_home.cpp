#include "common/folders.h"
#include "user/user_internal.h"

namespace {

// The folder of all homes leads to a volume by a link.
Fd OpenHomes() { return Open(kLocalHomes, O_PATH | O_DIRECTORY); }

}  // namespace

std::string HomeOf(std::string_view name) {
  return Format("%s/%.*s", kLocalHomes, static_cast<int>(name.size()), name.data());
}

bool HomesAreOn() { return TLIBCFileCheckKeyValue(kSettings, "userHomeEnable", "yes", 0) == 1; }

bool CanMoveHome(const char *from, const char *to) {
  const Fd homes = OpenHomes();
  struct stat old, taken;
  if (!homes || fstatat(homes.Get(), from, &old, AT_SYMLINK_NOFOLLOW) != 0) return true;  // there is nothing to move
  return fstatat(homes.Get(), to, &taken, AT_SYMLINK_NOFOLLOW) != 0 ||
         (taken.st_ino == old.st_ino && taken.st_dev == old.st_dev);  // the same name in another case
}

void UnmountFromHome(const char *name) {
  if (IsEntryName(name) && TEBOFSISORemoteUnmount(HomeOf(name).c_str(), kMountedByUsers, 1) < 0)
    LOG(LOG_ERR, "Fail to unmount iso/remote mount points of %s", name);
}
