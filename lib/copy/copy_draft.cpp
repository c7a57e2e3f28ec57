#include "common/common.h"

#include "copy/copy_internal.h"

Draft::Draft(const std::string &target, mode_t mode)
    : file(Open(FolderOf(target).c_str(), O_TMPFILE | O_WRONLY, mode)), target_(target) {
  if (file || (errno != EOPNOTSUPP && errno != EISDIR)) return;  // EISDIR: so do old kernels put it
  beside_ = MakeBeside(target, [&](const char *name) {
    file = Open(name, O_CREAT | O_EXCL | O_WRONLY, mode);
    return file ? 0 : -1;
  });
}

bool Draft::Publish(bool replace) {
  if (beside_.empty()) {
    const std::string self = Format("/proc/self/fd/%d", file.Get());
    return MakeInPlace(target_, replace, [&](const char *name) {
      // The first way is the faster one, for root alone.
      const int result = linkat(file.Get(), "", AT_FDCWD, name, AT_EMPTY_PATH);
      if (result == 0 || errno != ENOENT) return result;
      return linkat(AT_FDCWD, self.c_str(), AT_FDCWD, name, AT_SYMLINK_FOLLOW);
    });
  }
  int result = renameat2(AT_FDCWD, beside_.c_str(), AT_FDCWD, target_.c_str(), replace ? 0 : RENAME_NOREPLACE);
  if (result != 0 && (errno == EINVAL || errno == ENOSYS)) {  // a file system, or a kernel, without that flag
    errno = EEXIST;
    if (access(target_.c_str(), F_OK) != 0) result = rename(beside_.c_str(), target_.c_str());
  }
  if (result == 0) beside_.clear();
  return result == 0;
}
