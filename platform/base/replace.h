// Replacing a file as a whole.
#pragma once

#include <limits.h>
#include <tebocore.h>

#include "base/system.h"

enum class Links { kFollow, kReplace };

// Readers, and whoever comes after a power failure, see the old content or the new one. An existing file keeps its owner
// and mode, and a link to it stays a link unless it is to be replaced; a new file gets the given mode. 0, or the error
// code to record, with errno.
inline int ReplaceFile(const std::string &path, std::string_view text, mode_t mode = 0644,
                       Links links = Links::kFollow) {
  const Heap<char> resolved(links == Links::kFollow ? realpath(path.c_str(), nullptr) : nullptr);
  const std::string target = resolved ? resolved.get() : path;
  // The name is one of its own: callers build files under names like "….tmp" beside this one.
  std::string beside = target + ".XXXXXX";
  Fd fd(mkostemp(beside.data(), O_CLOEXEC));
  if (!fd) return TLIBC_ERR_OPEN;
  struct stat old {};
  const bool exists = lstat(target.c_str(), &old) == 0 && S_ISREG(old.st_mode);
  int code = 0;
  if ((exists && fchown(fd.Get(), old.st_uid, old.st_gid) != 0) ||
      fchmod(fd.Get(), exists ? old.st_mode & 07777 : mode) != 0 || !WriteAll(fd.Get(), text) || fsync(fd.Get()) != 0)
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
