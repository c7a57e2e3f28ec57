#include <pthread.h>
#include <sys/socket.h>

#include "base/as_root.h"
#include "base/deadline.h"
#include "base/forks.h"
#include "base/lock_file.h"
#include "base/lock_log.h"
#include "core_internal.h"

namespace {

ForkLock forks;  // guards what a forked child finds here to let go

// What this process holds of a class. Its descriptors are open while the count is above 0.
struct Hold {
  Fd roots, everybodys;
  int count = 0;
  bool exclusive = false;
};
// A process that waits for an exclusive lock has a shared one at a place above that of the class, where new readers
// look.
constexpr int kWaiting = 32;
Hold holds[kWaiting + 1];  // the last one is that of who waits

// Everybody can open it. It is made by root, in a folder where no other user can put a file in its place.
constexpr char kEverybodysLocks[] = "/run/tebosdk.classes.lock";

bool OpenFiles(Hold &hold) {
  const AsRoot root;
  const ForkLock::Hold noFork(forks);
  if (root && !hold.roots) hold.roots = OpenLockFile(kRootsLocks);
  if (root && !hold.roots) return false;
  if (hold.everybodys) return true;
  bool made = false;
  hold.everybodys = root ? OpenLockFile(kEverybodysLocks, 0666, &made) : Open(kEverybodysLocks, O_RDWR | O_NOFOLLOW);
  if (made) fchmod(hold.everybodys.Get(), 0666);
  return true;
}

// Root's processes keep each other out by a file that nobody else can open. By the other one they keep all other users
// out, too, but never wait for them: what a class guards is root's.
bool SetClass(const Hold &hold, int bit, short type) {
  if (hold.roots && !SetLock(hold.roots, type, bit, 1)) return false;
  return SetLock(hold.everybodys, type, bit, 1) || hold.roots || !hold.everybodys;
}

const Fd &Waited(const Hold &hold) { return hold.roots ? hold.roots : hold.everybodys; }

class Waiting {
 public:
  explicit Waiting(unsigned int classes) : classes_(classes) {}
  ~Waiting() {
    if (isTold_) SetLock(Waited(own_), F_UNLCK);
    own_ = Hold();
  }
  Waiting(const Waiting &) = delete;
  Waiting &operator=(const Waiting &) = delete;
  void Tell() {
    if (isTold_ || !OpenFiles(own_)) return;
    for (int bit = 0; bit < 32; bit++)
      if (classes_ >> bit & 1) SetLock(Waited(own_), F_RDLCK, kWaiting + bit, 1);
    isTold_ = true;
  }

 private:
  unsigned int classes_;
  Hold &own_ = holds[kWaiting];
  bool isTold_ = false;
};

// Makes the kernel's locks what the record says. A child may still have the descriptors, so closing them is not enough.
void Settle(int bit) {
  Hold &hold = holds[bit];
  if (!hold.roots && !hold.everybodys) return;
  SetClass(hold, bit, hold.count == 0 ? F_UNLCK : hold.exclusive ? F_WRLCK : F_RDLCK);
  if (hold.count == 0) hold = Hold();
}

// All classes or none: two processes that each wait with a part of them would stop each other.
bool TakeAll(unsigned int classes, bool exclusive, bool letsWritersPass) {
  for (int bit = 0; bit < 32; bit++) {
    Hold &hold = holds[bit];
    if (!(classes >> bit & 1) || (hold.count > 0 && (hold.exclusive || !exclusive))) continue;
    if (OpenFiles(hold) && !(letsWritersPass && Waited(hold) && IsLocked(Waited(hold), kWaiting + bit, 1)) &&
        SetClass(hold, bit, exclusive ? F_WRLCK : F_RDLCK))
      continue;
    for (int taken = 0; taken < 32; taken++) Settle(taken);
    return false;
  }
  LogLock("takes class 0x%x", classes);
  for (int bit = 0; bit < 32; bit++) {
    if (!(classes >> bit & 1)) continue;
    holds[bit].count++;
    holds[bit].exclusive |= exclusive;
  }
  return true;
}

// Files that are locked by their path, until their holder closes them.
std::vector<MarkedFile> lockedFiles;

// Connected from a fork until the child has let go of its parent's locks: when the parent closes a file afterwards, its
// lock is free. Each thread has its own, as the process between of TLIBCProcForkChildNoWait shares this memory, but not
// the descriptors.
thread_local int letGo[2];

void BeforeFork() {
  forks.Take();
  std::erase_if(lockedFiles, [](const MarkedFile &file) { return !file.IsOpen(); });
  if (lockedFiles.empty() || socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, letGo) != 0) letGo[0] = letGo[1] = -1;
}

void AfterFork() {
  const Fd own(letGo[0]);
  close(letGo[1]);
  if (own) Deadline(3).WaitFor(own.Get());
  forks.Leave();
}

// A forked child holds nothing, and keeps nothing held that its parent gives back or ends with. It allocates nothing here: another
// thread may have been at it.
void LeaveToParent() {
  TLIBCFileCloseLock();
  for (const MarkedFile &file : lockedFiles) {
    if (!file.IsOpen()) continue;
    char path[32];
    snprintf(path, sizeof path, "/proc/self/fd/%d", file.fd);
    Fd own = Open(path, O_RDWR);
    if (!own) own = Open("/dev/null", O_RDWR);
    if (dup3(own.Get(), file.fd, O_CLOEXEC) < 0) close(file.fd);
  }
  lockedFiles.clear();
  shutdown(letGo[1], SHUT_RDWR);  // whoever else was forked meanwhile may still have it open
  for (const int end : letGo) close(end);
  forks.Leave();
}

[[maybe_unused]] const int atFork = pthread_atfork(BeforeFork, AfterFork, LeaveToParent);

// In a folder like /tmp anybody may have made the file first, could hold it and put another in its place: there root takes
// only root's.
Fd OpenOwnLockFile(const std::string &path) {
  struct stat status;
  const std::string folder = path.substr(0, path.rfind('/') + 1) + ".";
  std::optional<AsRoot> root;
  const bool onlyRoots = stat(folder.c_str(), &status) == 0 && status.st_mode & S_ISVTX && root.emplace();
  for (int tries = 0; tries < 9; tries++) {
    if (onlyRoots && lstat(path.c_str(), &status) == 0 && status.st_uid != 0) unlink(path.c_str());
    Fd file = OpenLockFile(path);
    if (!file || !onlyRoots || (fstat(file.Get(), &status) == 0 && status.st_uid == 0)) return file;
  }
  return Fd();
}

// The descriptor, or -1. No other thread forks in between: its child would keep the lock.
int LockByPath(const std::string &path) {
  const ForkLock::Hold hold(forks);
  Fd file = OpenOwnLockFile(path);
  if (!SetLock(file, F_WRLCK) || !IsStillAt(file, path)) return -1;
  std::erase_if(lockedFiles, [&](const MarkedFile &old) { return old.fd == file.Get(); });
  lockedFiles.emplace_back(file);
  return file.Release();
}

}  // namespace

int TLIBCFileLock(unsigned int classAndMode, int seconds) {
  const unsigned int mode = classAndMode & 0xF, classes = classAndMode & ~0xFU;
  if (!classes || (mode != TLIBC_LOCK_SHARED && mode != TLIBC_LOCK_EXCLUSIVE)) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  const bool exclusive = mode == TLIBC_LOCK_EXCLUSIVE;
  // Readers who come one after the other would keep a writer out for ever. So a new reader lets a waiting writer pass.
  // But the writer may be waiting for a process that waits for this reader: so a reader that holds a lock already
  // doesn't, and no reader waits for long, as it may be a tool that a lock's holder has started.
  const bool isNew = std::none_of(std::begin(holds), std::end(holds), [](const Hold &hold) { return hold.count > 0; });
  const Deadline polite(!exclusive && isNew ? std::min(seconds / 2, 2) : 0);
  Waiting waiting(classes);
  for (Deadline end(seconds); !TakeAll(classes, exclusive, !polite.IsOver());) {
    if (exclusive) waiting.Tell();
    if (!end.Sleep()) return RECORD(TLIBC_ERR_LOCK);
  }
  return 0;
}

int TLIBCFileUnlock(unsigned int lockClass) {
  LogLock("leaves class 0x%x", lockClass & ~0xFU);
  for (int bit = 4; bit < 32; bit++) {
    Hold &hold = holds[bit];
    if (!(lockClass >> bit & 1) || hold.count == 0 || --hold.count > 0) continue;
    hold.exclusive = false;
    Settle(bit);
  }
  return 0;
}

int TLIBCFileCloseLock() {
  for (Hold &hold : holds) hold = Hold();
  return 0;
}

int TLIBCFileLockTimeByFile(const char *path, int, int *fd, int seconds) {
  if (fd) *fd = -1;
  if (!path || !*path || !fd) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  for (Deadline end(seconds); (*fd = LockByPath(path)) < 0;)
    if (!end.Sleep()) return RECORD(TLIBC_ERR_LOCK);
  return 1;
}

int TLIBCFileLockByFile(const char *path, int unused, int *fd, int) {
  return TLIBCFileLockTimeByFile(path, unused, fd, 0);
}

int TLIBCFileUnlockByFile(int fd) {
  const Fd file(fd);
  return SetLock(file, F_UNLCK) ? 1 : RECORD(TLIBC_ERR_UNLOCK);
}
