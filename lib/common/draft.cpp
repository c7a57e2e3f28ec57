/*
 * Gives files their names in one step, so that nobody sees half of one. A Draft is written without
 * a name or under a spare one, and Publish links or renames it to the target. The rename helpers
 * below also serve names that must not be replaced or that differ in case alone. Failures travel
 * in errno, so cleaning up has to preserve it.
 */
#include "common/common.h"

#include "common/draft.h"

#include "common/tree.h"

int RenameToNew(int fromFolder, const std::string &from, int toFolder, const std::string &to) {
  const char *old = from.c_str(), *name = to.c_str();
  if (renameat2(fromFolder, old, toFolder, name, RENAME_NOREPLACE) == 0) return 0;
  if (errno != EINVAL && errno != ENOSYS) return -1;
  // A file system, or a kernel, without that flag: a second name replaces nothing either. Some lack those, too.
  if (linkat(fromFolder, old, toFolder, name, 0) == 0) {
    // The file has both names for a moment. If the old one can't go, the new one is taken back,
    // and errno tells of the first failure.
    if (unlinkat(fromFolder, old, 0) == 0) return 0;
    const int saved = errno;
    unlinkat(toFolder, name, 0);
    return errno = saved, -1;
  }
  if (errno == EEXIST) return -1;
  struct stat status;
  // Folders get here, as they can't have a second name. A link that leads nowhere counts as taken,
  // too.
  if (fstatat(toFolder, name, &status, AT_SYMLINK_NOFOLLOW) == 0) return errno = EEXIST, -1;
  return renameat(fromFolder, old, toFolder, name);
}

std::string NameInFolder(int folder, const std::string &name) {
  // While it is open, its inode has one number, also on file systems that make them up.
  const Fd here(openat(folder, name.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
  struct stat wanted {
  }, status{};
  // Compares inode and device, not spelling, so the answer is the name as the folder lists it.
  const auto entries = here && fstat(here.Get(), &wanted) == 0 ? ListFolder(folder) : std::nullopt;
  for (const FolderEntry &entry : entries.value_or(std::vector<FolderEntry>()))
    if (fstatat(folder, entry.name.c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0 && status.st_ino == wanted.st_ino &&
        status.st_dev == wanted.st_dev)
      return entry.name;
  return {};
}

bool IsOtherCase(int fromFolder, const std::string &from, int toFolder, const std::string &to) {
  struct stat old, now;
  // Two hard links "a" and "A" also share an inode where case matters; a link count of 1 rules
  // them out. Folders have higher counts but no hard links.
  return from != to && TLIBCUnicodeUTF8StrCaseCmp(from.c_str(), to.c_str()) == 0 &&
         fstatat(fromFolder, from.c_str(), &old, AT_SYMLINK_NOFOLLOW) == 0 &&
         fstatat(toFolder, to.c_str(), &now, AT_SYMLINK_NOFOLLOW) == 0 && old.st_dev == now.st_dev &&
         old.st_ino == now.st_ino && (S_ISDIR(old.st_mode) || old.st_nlink == 1);
}

int RenameOver(int fromFolder, const std::string &from, int toFolder, const std::string &to) {
  if (!IsOtherCase(fromFolder, from, toFolder, to)) return renameat(fromFolder, from.c_str(), toFolder, to.c_str());
  // Whoever is killed in between leaves it where people see it.
  std::string free;
  int result = -1;
  errno = EEXIST;
  // "Photo" becomes "photo (1)", then "photo". Only a taken name leads to the next number; errno
  // is set above to let the first round start.
  for (int i = 1; i < 100 && result != 0 && errno == EEXIST; i++) {
    free = to + Format(" (%d)", i);
    result = RenameToNew(fromFolder, from, toFolder, free);
  }
  if (result != 0 || RenameToNew(toFolder, free, toFolder, to) == 0) return result;
  const int saved = errno;
  // The last step failed: the file gets its old name back, and the caller the errno of that step.
  RenameToNew(toFolder, free, fromFolder, from);
  return errno = saved, -1;
}

int MakeLike(int fromFolder, const char *from, const struct stat &status, int toFolder, const char *name) {
  if (S_ISLNK(status.st_mode)) {
    std::string text(PATH_MAX, '\0');
    const ssize_t length = readlinkat(fromFolder, from, text.data(), text.size());
    if (length < 0) return -1;
    // readlinkat() ends the text with no zero; its length alone tells where it stops.
    text.resize(static_cast<size_t>(length));
    if (symlinkat(text.c_str(), toFolder, name) != 0) return -1;
  } else if (mknodat(toFolder, name, status.st_mode, status.st_rdev) != 0) {
    return -1;
  }
  const timespec times[] = {status.st_atim, status.st_mtim};
  // The result is ignored: a copy without the right times still counts as made.
  utimensat(toFolder, name, times, AT_SYMLINK_NOFOLLOW);
  return 0;
}

int LinkOpenFile(int file, int folder, const char *name) {
  // The first way is the faster one, for root alone.
  if (linkat(file, "", folder, name, AT_EMPTY_PATH) == 0) return 0;
  // ENOENT is also the kernel's answer to a caller without the privilege for an empty path.
  // Others, such as EEXIST, are final.
  if (errno != ENOENT) return -1;
  return linkat(AT_FDCWD, Format("/proc/self/fd/%d", file).c_str(), folder, name, AT_SYMLINK_FOLLOW);
}

// The folder's descriptor is only borrowed: it must stay open as long as the draft, whose
// destructor may still remove a name there.
Draft::Draft(int folder, std::string name)
    : file(openat(folder, ".", O_TMPFILE | O_RDWR | O_CLOEXEC, 0600)), folder_(folder), name_(std::move(name)) {
  if (file || (errno != EOPNOTSUPP && errno != EISDIR)) return;  // EISDIR: so do old kernels put it
  beside_ = MakeBeside([&](const char *free) {
    file.Reset(openat(folder, free, O_CREAT | O_EXCL | O_RDWR | O_CLOEXEC, 0600));
    return file ? 0 : -1;
  });
}

Draft::Draft(int folder, std::string name, Fd written)
    : file(std::move(written)), folder_(folder), name_(std::move(name)) {
  // Getting a name at once shows whether the file can have one; if not, the draft tests false.
  if (Beside().empty()) file.Reset();
}

const std::string &Draft::Beside() {
  if (beside_.empty()) beside_ = MakeBeside([&](const char *free) { return LinkOpenFile(file.Get(), folder_, free); });
  return beside_;
}

bool Draft::Publish(bool replace) {
  // Checked before the name is given, so a failure here leaves the target as it was.
  if (!IsTakenIn(file)) return false;
  if (beside_.empty())
    return MakeInPlace(folder_, name_, replace,
                       [&](const char *name) { return LinkOpenFile(file.Get(), folder_, name); });
  const int result = replace ? renameat(folder_, beside_.c_str(), folder_, name_.c_str())
                             : RenameToNew(folder_, beside_, folder_, name_);
  // The spare name is gone now; the destructor must not remove whatever might get it later. After
  // a failure it stays set and is cleaned up.
  if (result == 0) beside_.clear();
  return result == 0;
}
