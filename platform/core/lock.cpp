#include <pthread.h>

#include "base/deadline.h"
#include "core_internal.h"

namespace {

// Open-file-description locks: those of the process itself would end with any close of the file.
bool SetLock(const Fd &file, short type) {
  struct flock lock {};
  lock.l_type = type;
  lock.l_whence = SEEK_SET;
  return fcntl(file.Get(), F_OFD_SETLK, &lock) == 0;
}

// Others may have put something in the file's place, so no link is followed and nothing is written. It is not opened
// with O_CREAT when it is there: a folder that all may write to can refuse that for another user's file.
Fd OpenLockFile(const std::string &path, mode_t mode) {
  Fd file = Open(path.c_str(), O_RDWR | O_NOFOLLOW);
  if (file || errno != ENOENT) return file;
  return Open(path.c_str(), O_RDWR | O_CREAT | O_EXCL, mode);
}

// What this process holds of a class. Its lock file is open while the count is above 0.
struct Hold {
  Fd file;
  int count = 0;
  bool exclusive = false;
};
Hold holds[32];

// The file is open to every user: all of them may lock.
Fd OpenClass(int bit) {
  const mode_t mask = umask(0);
  mkdir("/run/lock", 01777);
  Fd file = OpenLockFile(Format("/run/lock/tebo.%x", 1U << bit), 0666);
  umask(mask);
  return file;
}

// Makes the kernel's lock what the record says. A child may still have the descriptor, so closing it is not enough.
void Settle(Hold &hold) {
  if (!hold.file) return;
  SetLock(hold.file, hold.count == 0 ? F_UNLCK : hold.exclusive ? F_WRLCK : F_RDLCK);
  if (hold.count == 0) hold.file.Reset();
}

// All classes or none: two processes that each wait with a part of them would stop each other.
bool TakeAll(unsigned int classes, bool exclusive) {
  for (int bit = 0; bit < 32; bit++) {
    Hold &hold = holds[bit];
    if (!(classes >> bit & 1) || (hold.count > 0 && (hold.exclusive || !exclusive))) continue;
    if (!hold.file) hold.file = OpenClass(bit);
    if (SetLock(hold.file, exclusive ? F_WRLCK : F_RDLCK)) continue;
    for (Hold &taken : holds) Settle(taken);
    return false;
  }
  for (int bit = 0; bit < 32; bit++) {
    if (!(classes >> bit & 1)) continue;
    holds[bit].count++;
    holds[bit].exclusive |= exclusive;
  }
  return true;
}

}  // namespace

int TLIBCFileLock(unsigned int classAndMode, int seconds) {
  const unsigned int mode = classAndMode & 0xF, classes = classAndMode & ~0xFU;
  if (!classes || (mode != TLIBC_LOCK_SHARED && mode != TLIBC_LOCK_EXCLUSIVE)) return FAIL(TLIBC_ERR_BAD_PARAMETER);
  // A forked child holds nothing, and keeps nothing held when its parent ends.
  [[maybe_unused]] static const int atFork = pthread_atfork(nullptr, nullptr, [] { TLIBCFileCloseLock(); });
  for (Deadline end(seconds); !TakeAll(classes, mode == TLIBC_LOCK_EXCLUSIVE);)
    if (!end.Sleep()) return FAIL(TLIBC_ERR_LOCK);
  return 0;
}

int TLIBCFileUnlock(unsigned int lockClass) {
  for (int bit = 4; bit < 32; bit++) {
    Hold &hold = holds[bit];
    if (!(lockClass >> bit & 1) || hold.count == 0 || --hold.count > 0) continue;
    hold.exclusive = false;
    Settle(hold);
  }
  return 0;
}

int TLIBCFileCloseLock() {
  for (Hold &hold : holds) hold = Hold();
  return 0;
}

int TLIBCFileLockTimeByFile(const char *path, int, int *fd, int seconds) {
  if (fd) *fd = -1;
  if (!path || !*path || !fd) return FAIL(TLIBC_ERR_BAD_PARAMETER);
  for (Deadline end(seconds);;) {
    Fd file = OpenLockFile(path, 0644);
    if (SetLock(file, F_WRLCK)) {
      *fd = file.Release();
      return 1;
    }
    if (!end.Sleep()) return FAIL(TLIBC_ERR_LOCK);
  }
}

int TLIBCFileLockByFile(const char *path, int unused, int *fd, int) {
  return TLIBCFileLockTimeByFile(path, unused, fd, 0);
}

int TLIBCFileUnlockByFile(int fd) {
  const Fd file(fd);
  return SetLock(file, F_UNLCK) ? 1 : FAIL(TLIBC_ERR_UNLOCK);
}
