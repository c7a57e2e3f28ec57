#include "common/common.h"

#include <sys/xattr.h>

#include "ea/ea_internal.h"

namespace {

// HFS+ has attributes without a group, which the kernel shows in a group of its own. "com.apple.FinderInfo" is one.
constexpr std::string_view kOwnGroup = "osx.";
std::string KernelName(const char *name) {
  for (const char *group : {"user.", "trusted.", "security.", "system.", "osx."})
    if (std::string_view(name).starts_with(group)) return name;
  return std::string(kOwnGroup) + name;
}

constexpr off_t kMostOfFork = 256 << 20;  // a disk that somebody has prepared may tell of more than there is memory

// A resource fork: a file below the file, which only an executable one has.
class Fork {
 public:
  // With errno, recorded, when there is none.
  explicit Fork(const char *path, int flags) : file_(Open(path, O_PATH)) {
    struct stat status;
    if (!file_ || fstat(file_.Get(), &status) != 0) {
      RECORD(errno == ENOENT ? kErrVanished : kErrStat);
      return;
    }
    if (S_ISDIR(status.st_mode)) {
      RECORD(kErrVanished);
      return;
    }
    const std::string self = Format("/proc/self/fd/%d", file_.Get());
    if (faccessat(AT_FDCWD, self.c_str(), flags == O_RDONLY ? R_OK : R_OK | W_OK, AT_EACCESS) != 0) {
      RECORD(kErrOpen);  // the fork is as open to the caller as its file
      return;
    }
    const AsRoot root;
    const bool closed = !(status.st_mode & S_IXUSR);
    if (closed && chmod(self.c_str(), (status.st_mode & 07777) | S_IXUSR) != 0) LOG(LOG_ERR, "Fail to chmod. %m");
    fork = Open((self + "/rsrc").c_str(), flags);
    const int saved = errno;
    if (!fork) LOG(LOG_DEBUG, "Fail to open(%s/rsrc). %m", path);
    if (closed && chmod(self.c_str(), status.st_mode & 07777) != 0) LOG(LOG_ERR, "Fail to chmod. %m");
    errno = saved;
  }
  off_t Size() const {
    struct stat status;
    return fork && fstat(fork.Get(), &status) == 0 ? status.st_size : 0;
  }
  Fd fork;

 private:
  Fd file_;
};

int GetFork(const char *path, void *value, int size) {
  const Fork fork(path, O_RDONLY);
  if (!fork.fork) return -1;
  const off_t length = fork.Size();
  if (length == 0) return errno = ENODATA, RECORD(kErrVanished);
  if (length > kMostOfFork) return errno = E2BIG, RECORD(kErrRead);
  if (size == 0) return static_cast<int>(length);
  if (length > size) return errno = ERANGE, RECORD(kErrBufferTooSmall);
  if (!ReadAt(fork.fork.Get(), value, static_cast<size_t>(length), 0)) return FAILED("Fail to read(%s/rsrc). %m", path);
  return static_cast<int>(length);
}

int SetFork(const char *path, const void *value, int size, int flags) {
  const Fork fork(path, O_RDWR);
  if (!fork.fork) return -1;
  if (flags & XATTR_REPLACE && fork.Size() == 0) return errno = ENODATA, -1;
  if (flags & XATTR_CREATE && fork.Size() > 0) return errno = EEXIST, -1;
  const int file = fork.fork.Get();
  if (ftruncate(file, 0) != 0 || !WriteAt(file, value, static_cast<size_t>(size), 0) || fsync(file) != 0)
    return FAILED("Fail to write(%s/rsrc). %m", path);
  return 0;
}

}  // namespace

int TEBOEAXattrEnum(const char *path, PTLIBSZLIST *names) {
  if (INVALID(!path) || INVALID(!names) || INVALID(!*names)) return -1;
  const ssize_t size = listxattr(path, nullptr, 0);
  if (size == 0 || (size < 0 && (errno == ENODATA || errno == ENOENT))) return TLIBCSzListRemoveAll(*names), 0;
  std::string text(size > 0 ? static_cast<size_t>(size) : 0, '\0');
  const ssize_t length = size < 0 ? -1 : listxattr(path, text.data(), text.size());
  if (length < 0) return RECORD(kErrCommand);
  text.resize(static_cast<size_t>(length));
  for (const char *name = text.c_str(); *name; name += strlen(name) + 1) {
    const bool own = std::string_view(name).starts_with(kOwnGroup);
    if (TLIBCSzListPush(names, own ? name + kOwnGroup.size() : name) < 0) return -1;
  }
  return 0;
}

int TEBOEAXattrGet(const char *path, const char *name, void *value, int size) {
  if (INVALID(!path) || INVALID(!name) || INVALID(size < 0 || (size > 0 && !value))) return -1;
  if (strcmp(name, kForkAttribute) == 0) return GetFork(path, value, size);
  return static_cast<int>(getxattr(path, KernelName(name).c_str(), value, static_cast<size_t>(size)));
}

int TEBOEAXattrSet(const char *path, const char *name, const void *value, int size, int flags) {
  if (INVALID(!path) || INVALID(!name) || INVALID(!value) || INVALID(size < 0)) return -1;
  if (strcmp(name, kForkAttribute) == 0) return SetFork(path, value, size, flags);
  return setxattr(path, KernelName(name).c_str(), value, static_cast<size_t>(size), flags);
}

int TEBOEAXattrRemove(const char *path, const char *name) {
  if (INVALID(!path) || INVALID(!name)) return -1;
  if (strcmp(name, kForkAttribute) == 0)
    return SetFork(path, "", 0, 0) == 0 || errno == ENOENT || errno == ENOTDIR ? 0 : -1;
  return removexattr(path, KernelName(name).c_str());
}
