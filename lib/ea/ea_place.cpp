#include "common/common.h"

#include "base/deadline.h"
#include "common/draft.h"
#include "common/tree.h"
#include "ea/ea_internal.h"

// Who puts something into a folder shares it, and who removes an empty one has it alone. False when that can't be, or the folder
// has gone.
static bool Hold(Fd *folder, int lock) {
  Fd held(openat(folder->Get(), ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  struct stat status;
  if (!held) return errno != ENOENT;
  if ((flock(held.Get(), lock | LOCK_NB) != 0 && errno == EWOULDBLOCK) ||
      (fstat(held.Get(), &status) == 0 && status.st_nlink == 0))
    return false;
  *folder = std::move(held);
  return true;
}

EAPlace::EAPlace(const EAFilePath &file, const std::string &below, const std::string &name_, bool make)
    : name(name_), path(file.folder + below + (below.empty() ? "" : "/") + name_) {
  if (file.name.empty()) {  // what lies there belongs to others
    error = ENOENT;
    return;
  }
  const std::string &top = file.folder;
  for (Deadline end(1);;) {
    const bool made = make && TEBOEAMKDir(below.find('/') != std::string::npos, (top + below).c_str()) == 0;
    const Fd parent = ::Open(top.empty() ? "." : top.c_str(), O_PATH | O_DIRECTORY);
    if (parent) folder = OpenBelow(parent.Get(), below);
    if (!made || (folder ? Hold(&folder, LOCK_SH) : errno != ENOENT) || !end.Sleep()) break;
  }
  if (!folder) error = errno == ENOTDIR || errno == ELOOP ? ENOENT : errno;
}

EAPlace EAPlace::Stream(const char *path, const char *stream, bool make) {
  const EAFilePath file(path);
  return EAPlace(file, kEAFolder, file.StreamName(stream), make);
}

EAPlace EAPlace::OlderFolder(const char *path, bool make) {
  const EAFilePath file(path);
  return EAPlace(file, kEAFolder, file.name, make);
}

EAPlace EAPlace::OlderStream(const char *path, const char *name, bool make) {
  const EAFilePath file(path);
  return EAPlace(file, std::string(kEAFolder) + '/' + file.name, name, make);
}

EAPlace EAPlace::AppleDouble(const char *path) {
  const EAFilePath file(path);
  return EAPlace(file, "", "._" + file.name, false);
}

Fd EAPlace::Open(int flags, mode_t mode) const {
  if (!folder) return errno = error, Fd();
  // A FIFO must not hold us up.
  Fd file(openat(folder.Get(), name.c_str(), flags | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC, mode));
  struct stat status;
  if (!file || (fstat(file.Get(), &status) == 0 && S_ISREG(status.st_mode))) return file;
  errno = EINVAL;
  return Fd();
}

bool EAPlace::Is(mode_t type) const {
  struct stat status;
  return folder && fstatat(folder.Get(), name.c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0 &&
         (status.st_mode & S_IFMT) == type;
}

bool EAPlace::IsSame(const EAPlace &other) const {
  struct stat first, second;
  return folder && other.folder && fstatat(folder.Get(), name.c_str(), &first, AT_SYMLINK_NOFOLLOW) == 0 &&
         fstatat(other.folder.Get(), other.name.c_str(), &second, AT_SYMLINK_NOFOLLOW) == 0 &&
         first.st_dev == second.st_dev && first.st_ino == second.st_ino;
}

bool EAPlace::Unlink() const {
  if (!folder) return errno = error, error == ENOENT;
  return unlinkat(folder.Get(), name.c_str(), 0) == 0 || errno == ENOENT;
}

void EARemoveEmptyFolder(const char *path) { EARemoveEADir((EAFilePath(path).folder + kEAFolder).c_str()); }

int EARemoveEADir(const char *path) {
  const char *name = path ? strstr(path, kEAFolder) : nullptr;
  if (!name) return -1;
  const std::string above(path, name);
  const Fd parent = Open(above.empty() ? "." : above.c_str(), O_PATH | O_DIRECTORY);
  Fd folder = parent ? OpenBelow(parent.Get(), kEAFolder) : Fd();
  if (!folder) return errno == ENOENT ? 0 : -1;
  if (!Hold(&folder, LOCK_EX)) return -1;
  struct stat cover;
  if (unlinkat(parent.Get(), kEAFolder, AT_REMOVEDIR) == 0) return 0;
  if (fstatat(folder.Get(), ".cover", &cover, AT_SYMLINK_NOFOLLOW) != 0 || !S_ISREG(cover.st_mode)) return -1;
  const auto entries = ListFolder(folder.Get());
  if (!entries || entries->size() > 1 || unlinkat(folder.Get(), ".cover", 0) != 0) return -1;
  return unlinkat(parent.Get(), kEAFolder, AT_REMOVEDIR);
}

int EAWriteFile(const EAPlace &place, const std::function<int(int)> &write, bool replace, Place caller) {
  if (!place.folder)
    return FAIL_AT(caller, kErrOpen, "Failed to open %s. %s", place.path.c_str(), strerror(place.error));
  Draft draft(place.folder.Get(), place.name);
  if (!draft) return FAIL_AT(caller, EAWriteError(kErrOpen), "Failed to open %s. %m", place.path.c_str());
  if (write(draft.file.Get()) < 0) return -1;
  // File systems without modes refuse them.
  if ((fchmod(draft.file.Get(), 0777) != 0 && errno != EPERM) || !draft.Publish(replace))
    return FAIL_AT(caller, EAWriteError(), "Failed to write %s. %m", place.path.c_str());
  return 0;
}
