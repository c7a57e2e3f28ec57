#include "common/common.h"

#include "common/draft.h"

int RenameToNew(int fromFolder, const std::string &from, int toFolder, const std::string &to) {
  const char *old = from.c_str(), *name = to.c_str();
  if (renameat2(fromFolder, old, toFolder, name, RENAME_NOREPLACE) == 0) return 0;
  if (errno != EINVAL && errno != ENOSYS) return -1;
  // A file system, or a kernel, without that flag: a second name replaces nothing either. Some lack those, too.
  if (linkat(fromFolder, old, toFolder, name, 0) == 0) return unlinkat(fromFolder, old, 0);
  if (errno == EEXIST) return -1;
  struct stat status;
  if (fstatat(toFolder, name, &status, AT_SYMLINK_NOFOLLOW) == 0) return errno = EEXIST, -1;
  return renameat(fromFolder, old, toFolder, name);
}

int LinkOpenFile(int file, int folder, const char *name) {
  // The first way is the faster one, for root alone.
  if (linkat(file, "", folder, name, AT_EMPTY_PATH) == 0) return 0;
  if (errno != ENOENT) return -1;
  return linkat(AT_FDCWD, Format("/proc/self/fd/%d", file).c_str(), folder, name, AT_SYMLINK_FOLLOW);
}

Draft::Draft(int folder, std::string name)
    : file(openat(folder, ".", O_TMPFILE | O_RDWR | O_CLOEXEC, 0600)), folder_(folder), name_(std::move(name)) {
  if (file || (errno != EOPNOTSUPP && errno != EISDIR)) return;  // EISDIR: so do old kernels put it
  beside_ = MakeBeside([&](const char *free) {
    file.Reset(openat(folder, free, O_CREAT | O_EXCL | O_RDWR | O_CLOEXEC, 0600));
    return file ? 0 : -1;
  });
}

bool Draft::Publish(bool replace) {
  if (!IsTakenIn(file)) return false;
  if (beside_.empty())
    return MakeInPlace(folder_, name_, replace,
                       [&](const char *name) { return LinkOpenFile(file.Get(), folder_, name); });
  const int result = replace ? renameat(folder_, beside_.c_str(), folder_, name_.c_str())
                             : RenameToNew(folder_, beside_, folder_, name_);
  if (result == 0) beside_.clear();
  return result == 0;
}
