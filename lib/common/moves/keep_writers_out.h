#pragma once

#include <fcntl.h>
#include <signal.h>
#include <tebosdk/fs.h>

#include <optional>

#include "base/system.h"

// As long as this is open, nobody has the file open for writing: he would go on in one that is gone. Nothing where somebody has. Only
// its owner and root can ask, and only on local disks: a server would say that others write where it merely doesn't know.
inline std::optional<Fd> KeepWritersOut(int folder, const char *name, int fsType, int flags = O_NOFOLLOW) {
  if (fsType != FS_EXT4 && fsType != FS_BTRFS && fsType != FS_VFAT) return Fd();
  Fd file(openat(folder, name, O_RDONLY | O_NONBLOCK | O_CLOEXEC | flags));
  // Whoever wants to write now waits, and we get a signal: one that ends no process.
  const bool isSafe = file && fcntl(file.Get(), F_SETSIG, SIGURG) == 0;
  if (isSafe && fcntl(file.Get(), F_SETLEASE, F_RDLCK) != 0 && errno == EAGAIN) return std::nullopt;
  return file;
}
