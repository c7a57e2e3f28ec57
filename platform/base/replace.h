// Replacing a file as a whole.
#pragma once

#include <limits.h>
#include <sys/file.h>
#include <sys/xattr.h>
#include <tebocore.h>

#include "base/lock_file.h"
#include "base/system.h"

// Whether anybody may put something beside the file, as in /tmp.
inline bool IsOpenToAll(const std::string &path) {
  struct stat folder;
  constexpr mode_t kOpen = S_ISVTX | S_IWOTH;
  return stat((path.substr(0, path.rfind('/') + 1) + ".").c_str(), &folder) == 0 && (folder.st_mode & kOpen) == kOpen;
}

// Where a path leads, whether or not there is a file. A link in a folder like /tmp leads nowhere.
inline std::string FollowLinks(std::string path) {
  char link[PATH_MAX];
  ssize_t length;
  for (int links = 0; links < 40 && (length = readlink(path.c_str(), link, sizeof link)) > 0; links++) {
    if (IsOpenToAll(path)) break;
    path.resize(link[0] == '/' ? 0 : path.rfind('/') + 1);
    path.append(link, static_cast<size_t>(length));
  }
  return path;
}

// The name of a new file beside another, for mkostemp. Should the file be left behind, programs that read whole folders
// pass over a hidden one. The name is one of its own: callers build files under names like "….tmp" beside theirs.
inline std::string NameBeside(const std::string &path) {
  const size_t name = path.rfind('/') + 1;
  return path.substr(0, name) + "." + path.substr(name) + ".XXXXXX";
}

// A new file beside another, with its name. Its writer keeps it locked: an unlocked one is a leftover of a killed
// writer, and goes.
inline Fd CreateBeside(const std::string &path, std::string &name) {
  const size_t start = path.rfind('/') + 1;
  const auto isHeld = [&](const Fd &file) { return flock(file.Get(), LOCK_EX | LOCK_NB) != 0; };
  for (int number = 1, tries = 0; tries < 50; tries++) {
    name = Format("%s.%s.new%d", path.substr(0, start).c_str(), path.c_str() + start, number);
    Fd file = Open(name.c_str(), O_RDWR | O_CREAT | O_EXCL, 0600);
    if (!file && errno != EEXIST) return file;
    if (file && (!isHeld(file) || errno != EWOULDBLOCK) && IsStillAt(file, name)) return file;
    if (file) continue;  // another process has just taken it for a leftover
    const Fd other = Open(name.c_str(), O_RDWR | O_NOFOLLOW | O_NONBLOCK);
    if (!other || isHeld(other))
      number++;
    else if (IsStillAt(other, name))
      unlink(name.c_str());
  }
  name = NameBeside(path);  // where everybody may make files, all these names may be taken
  return Fd(mkostemp(name.data(), O_CLOEXEC));
}

// Network file systems tell only at a close that there was no room. Any descriptor's will do.
inline bool IsTakenIn(const Fd &file) {
  const int second = fcntl(file.Get(), F_DUPFD_CLOEXEC, 0);
  return second >= 0 && close(second) == 0;
}

// Samba, for one, tells by the second of a file's last change whether to read it anew: each change has a second of its own.
inline void MakeNewer(const Fd &fd, const struct stat &old) {
  constexpr time_t kClockSetBack = 3600;
  struct stat fresh;
  if (fstat(fd.Get(), &fresh) != 0) return;
  const time_t ahead = old.st_mtim.tv_sec - fresh.st_mtim.tv_sec;
  const timespec times[2] = {{0, UTIME_OMIT}, {old.st_mtim.tv_sec + 1, 0}};
  if (ahead >= 0 && ahead < kClockSetBack) futimens(fd.Get(), times);
}

// A new file gets the owner, access list and mode of the one whose place it takes. Under a list the mode is wider than what the
// file's group may do: so the list comes first, as who can open the file for a moment could read all that is written later. And
// where the old file has none, the new one doesn't keep what its folder gives to new files.
inline bool KeepRights(const std::string &path, const struct stat &old, const Fd &fresh) {
  constexpr char kList[] = "system.posix_acl_access";
  const auto isNone = [] { return errno == ENODATA || errno == EOPNOTSUPP; };
  char list[4096];
  const ssize_t size = lgetxattr(path.c_str(), kList, list, sizeof list);
  if ((size < 0 && !isNone()) || fchown(fresh.Get(), old.st_uid, old.st_gid) != 0) return false;
  const bool isListed = size < 0 ? fremovexattr(fresh.Get(), kList) == 0 || isNone()
                                 : fsetxattr(fresh.Get(), kList, list, static_cast<size_t>(size), 0) == 0;
  return isListed && fchmod(fresh.Get(), old.st_mode & 07777) == 0;
}

enum class Links { kFollow, kReplace };

// Readers, also those after a power failure, see the old content or the new one. An existing file keeps its owner, mode
// and access list, and a link to it stays a link. With kReplace a new file of the given mode takes the place of
// whatever is there. 0, or the error code to record, with errno.
inline int ReplaceFile(const std::string &path, std::string_view text, mode_t mode = 0644,
                       Links links = Links::kFollow) {
  const std::string target = links == Links::kFollow ? FollowLinks(path) : path;
  struct stat old {};
  const bool exists = links == Links::kFollow && lstat(target.c_str(), &old) == 0;
  if (exists && !S_ISREG(old.st_mode)) return errno = EINVAL, TLIBC_ERR_OPEN;  // such as /dev/null
  std::string beside;
  const Fd fd = CreateBeside(target, beside);
  if (!fd) return TLIBC_ERR_OPEN;
  const bool isWritten =
      (exists ? KeepRights(target, old, fd) : fchmod(fd.Get(), mode) == 0) && WriteAll(fd.Get(), text);
  if (isWritten && exists) MakeNewer(fd, old);
  int code = 0;
  if (!isWritten || fsync(fd.Get()) != 0 || !IsTakenIn(fd))
    code = TLIBC_ERR_WRITE;
  else if (rename(beside.c_str(), target.c_str()) != 0)
    code = TLIBC_ERR_RENAME;
  if (code) {
    const int saved = errno;
    unlink(beside.c_str());
    errno = saved;
    return code;
  }
  const Fd folder = Open(target.substr(0, target.rfind('/') + 1).append(".").c_str(), O_RDONLY | O_DIRECTORY);
  if (folder) fsync(folder.Get());
  return 0;
}
