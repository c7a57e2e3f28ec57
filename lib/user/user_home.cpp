#include "common/draft.h"
#include "user/user_internal.h"

namespace {

// The folder of all homes leads to a volume by a link.
Fd OpenHomes() { return Open(kHomes, O_PATH | O_DIRECTORY); }

}  // namespace

std::string HomeOf(std::string_view name) {
  return Format("%s/%.*s", kHomes, static_cast<int>(name.size()), name.data());
}

bool HomesAreOn() { return TLIBCFileCheckKeyValue(kSettings, "userHomeEnable", "yes", 0) == 1; }

int MakeHome(const char *path, uid_t uid, gid_t gid, Place caller) {
  const bool made = mkdir(path, 0755) == 0;
  if (!made && errno != EEXIST)
    return FAIL_AT(caller, kErrMakeFolder, "mkdir user home folder failed. errno:%d, message:%m", errno);
  const Fd home = Open(path, O_RDONLY | O_DIRECTORY | O_NOFOLLOW);
  if (!home || (made && fchmod(home.Get(), 0755) != 0) || fchown(home.Get(), uid, gid) != 0)
    LogLine(LOG_ERR, caller.file, caller.line, "chown user home folder failed. errno:%d, message:%m", errno);
  return 0;
}

bool CanMoveHome(const char *from, const char *to) {
  const Fd homes = OpenHomes();
  struct stat old, taken;
  if (!homes || fstatat(homes.Get(), from, &old, AT_SYMLINK_NOFOLLOW) != 0) return true;  // there is nothing to move
  return fstatat(homes.Get(), to, &taken, AT_SYMLINK_NOFOLLOW) != 0 ||
         (taken.st_ino == old.st_ino && taken.st_dev == old.st_dev);  // the same name in another case
}

void MoveHome(const char *from, const char *to, Place caller) {
  const Fd homes = OpenHomes();
  if (!homes || RenameToNew(homes.Get(), from, homes.Get(), to) != 0)
    LogLine(LOG_ERR, caller.file, caller.line, "Failed to move the home folder of %s to %s, errno=%m", from, to);
}
