#include "common/common.h"

#include "copy/copy_internal.h"

namespace {

bool Exists(const std::string &path) {
  struct stat status;
  return lstat(path.c_str(), &status) == 0;
}

int Keep(const CopyJob &copy) { return copy.options->overwrite == -1 ? RECORD(kErrTargetExists) : copy.Left(); }

}  // namespace

int MoveByRename(CopyJob copy, const std::string &source, const std::string &target) {
  const char *from = source.c_str(), *to = target.c_str();
  if (copy.options->overwrite != 1 && Exists(target)) return Keep(copy);
  if (rename(from, to) != 0) {
    if (errno == EXDEV || errno == EINVAL) return 1;  // EINVAL: FAT can't hold the name as it is
    const int code = errno == EROFS ? kErrPermission : TargetErrorCode(errno, kErrVanished);
    return FAIL(code, "rename [%s] to [%s] fail (%d)%m", from, to, errno);
  }
  struct stat status;
  if (lstat(to, &status) != 0)
    return FAIL(SourceErrorCode(errno), "failed to get size of [%s], reason=[(%d)%m]", to, errno);
  copy.targetType = copy.sourceType;
  if (!copy.options->keepOwner) SetOwner(copy, status, to);
  copy.Progress(static_cast<uint64_t>(status.st_size), 0);
  CopyListsAndMetadata(copy, source, target, true);
  return 0;
}

int ChooseTarget(const CopyJob &copy, const struct stat &from, std::string *target, bool *exists) {
  const TEBOCopyArgs &options = *copy.options;
  struct stat old {};
  struct stat end {};
  *exists = !copy.fresh && lstat(target->c_str(), &old) == 0;
  if (!*exists) return 1;
  if (copy.targetType != FS_GVFS && stat(target->c_str(), &end) == 0 && end.st_dev == from.st_dev &&
      end.st_ino == from.st_ino)
    return copy.Left();
  if (options.overwrite != 1) {
    if (!options.newName) return Keep(copy);
    char name[PATH_MAX];
    if (options.newName(target->c_str(), name, sizeof name) != 0 || Exists(name)) return RECORD(kErrExists);
    *target = name;
    *exists = false;
    return 1;
  }
  // A link that the caller names is followed. One that lies in a folder is replaced: it must not lead out of there.
  if (const Heap<char> linked(S_ISLNK(old.st_mode) && !copy.tree ? realpath(target->c_str(), nullptr) : nullptr);
      linked) {
    *target = linked.get();
    old = end;
  }
  if (S_ISDIR(old.st_mode)) return FAIL(kErrIsFolder, "[%s] is a folder", target->c_str());
  if (!S_ISREG(old.st_mode) && !S_ISLNK(old.st_mode) && (old.st_mode & S_IFMT) != (from.st_mode & S_IFMT))
    return FAIL(kErrStep, "open dst: [%s] is not a regular file", target->c_str());
  return 1;
}
