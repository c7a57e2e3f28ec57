#include "common/common.h"

#include "common/foreign_disk.h"
#include "copy/copy_internal.h"

int CopyNode(const CopyJob &copy, const Spot &source, Spot target) {
  if (copy.options->move) {
    const int moved = MoveByRename(copy, source, target);
    if (moved <= 0) return moved;
  }
  struct stat from;
  if (!source.Stat(&from))
    return FAIL(SourceErrorCode(errno, kErrVanished), "failed to stat source path = %s, reason=[(%d)%m]",
                source.path.c_str(), errno);
  if (IsDeadDevice(source.folder, from))
    return LOG(LOG_WARNING, "[%s] is left out: its disk is mounted without devices", source.path.c_str()), 0;
  struct stat old;
  const int choice = ChooseTarget(copy, source, from, &target, &old);
  if (choice <= 0) return choice;
  const bool made = MakeInPlace(target.folder, target.name, copy.MayReplace(), [&](const char *name) {
    if (MakeLike(source.folder, source.name.c_str(), from, target.folder, name) != 0) return -1;
    SetOwner(copy, from, target.folder, name);
    return 0;
  });
  if (!made && errno == EEXIST && IsTaken(copy, target)) return NameIsTaken(source);
  if (!made)
    return FAIL(TargetErrorCode(errno, kErrNotFound), "failed to copy [%s] to [%s], reason=[(%d)%m]",
                source.path.c_str(), target.path.c_str(), errno);
  return copy.options->move ? RemoveMoved(copy, source, from, target) : 0;
}
