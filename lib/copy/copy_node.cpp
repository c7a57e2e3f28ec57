#include "common/common.h"

#include "copy/copy_internal.h"

int CopyNode(const CopyJob &copy, const std::string &source, std::string target) {
  if (copy.options->move) {
    const int moved = MoveByRename(copy, source, target);
    if (moved <= 0) return moved;
  }
  struct stat from;
  char text[PATH_MAX] = "";
  if (lstat(source.c_str(), &from) != 0 ||
      (S_ISLNK(from.st_mode) && readlink(source.c_str(), text, sizeof text - 1) < 0))
    return FAIL(SourceErrorCode(errno, kErrVanished), "failed to stat source path = %s, reason=[(%d)%m]",
                source.c_str(), errno);
  bool exists;
  const int choice = ChooseTarget(copy, from, &target, &exists);
  if (choice <= 0) return choice;
  const bool made = MakeInPlace(target, copy.options->overwrite == 1, [&](const char *name) {
    if ((S_ISLNK(from.st_mode) ? symlink(text, name) : mknod(name, from.st_mode, from.st_rdev)) != 0) return -1;
    SetOwner(copy, from, name);
    const timespec times[] = {from.st_atim, from.st_mtim};
    utimensat(AT_FDCWD, name, times, AT_SYMLINK_NOFOLLOW);
    return 0;
  });
  if (!made)
    return FAIL(TargetErrorCode(errno, kErrNotFound), "failed to copy [%s] to [%s], reason=[(%d)%m]", source.c_str(),
                target.c_str(), errno);
  return copy.options->move ? RemoveMoved(copy, source, from, target) : 0;
}
