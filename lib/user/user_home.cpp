#include "common/draft.h"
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

void MoveHome(const char *from, const char *to, Place caller) {
  const Fd homes = OpenHomes();
  if (!homes || RenameToNew(homes.Get(), from, homes.Get(), to) != 0)
    LogLine(LOG_ERR, caller.file, caller.line, "Failed to move the home folder of %s to %s, errno=%m", from, to);
}
