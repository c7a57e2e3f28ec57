#include "common/common.h"

#include "common/change_watcher.h"

#include <signal.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/time.h>
#include <syslog.h>
#include <tebocore.h>

#include <atomic>

#include "base/forks.h"
#include "base/lock_file.h"
#include "base/pipe.h"
#include "common/tree.h"

namespace {

constexpr int kEnded = -1;
struct Shared {                 // between a process and its watcher
  std::atomic<int> changes{1};  // that are going on; kEnded: the watcher has ended
  std::atomic<unsigned> begun{0};
};
Shared *shared;
pid_t watchedProcess;  // a forked child has no watcher
// The process and its watcher have locked a byte each: such a lock ends with its process, and no forked child has it.
Fd life;
struct stat lifeStatus;
enum { kProcess, kWatcher };

bool LockLife(int byte, int command) {
  struct flock lock = LockPlace(F_WRLCK, byte, 1);
  return fcntl(life.Get(), command, &lock) == 0;
}

bool IsWatcherAlive() {
  struct flock lock = LockPlace(F_WRLCK, kWatcher, 1);
  return fcntl(life.Get(), F_GETLK, &lock) == 0 && lock.l_type != F_UNLCK;
}

// Programs that become daemons close what they know nothing of.
bool IsLifeOpen() {
  struct stat status;
  return fstat(life.Get(), &status) == 0 && status.st_dev == lifeStatus.st_dev && status.st_ino == lifeStatus.st_ino;
}

bool JoinWatcher() {
  if (watchedProcess != getpid() || !IsLifeOpen() || !IsWatcherAlive()) return false;
  for (int changes = shared->changes; changes != kEnded;)
    if (shared->changes.compare_exchange_weak(changes, changes + 1)) return shared->begun++, true;
  return false;
}

// Until the process ends, or has changed nothing for a second.
void Watch() {
  LockLife(kWatcher, F_SETLK);
  struct sigaction wake {};
  wake.sa_handler = [](int) {};
  sigaction(SIGALRM, &wake, nullptr);
  constexpr itimerval kEachSecond = {{1, 0}, {1, 0}}, kNever = {};
  setitimer(ITIMER_REAL, &kEachSecond, nullptr);
  for (unsigned seen = 0; !LockLife(kProcess, F_SETLKW); seen = shared->begun) {
    int idle = 0;
    if (errno != EINTR || (seen == shared->begun && shared->changes.compare_exchange_strong(idle, kEnded))) _exit(0);
  }
  setitimer(ITIMER_REAL, &kNever, nullptr);
}

}  // namespace

pid_t ForkWatcher(std::initializer_list<int> kept) {
  Pipe begins;
  const pid_t watcher = begins ? TLIBCProcForkChildNoWait() : -1;
  if (watcher < 0) return -1;
  if (watcher > 0) {
    begins.in.Reset();
    char byte;
    return TEMP_FAILURE_RETRY(read(begins.out.Get(), &byte, 1)) == 1 ? watcher : (errno = ECHILD, -1);
  }
  begins.out.Reset();
  setsid();
  prctl(PR_SET_NAME, "tebo-watcher");
  sigset_t none;
  sigemptyset(&none);
  for (int number = 1; number < NSIG; number++) signal(number, SIG_DFL);
  signal(SIGPIPE, SIG_IGN);
  sigprocmask(SIG_SETMASK, &none, nullptr);
  TLIBCFileCloseLock();
  closelog();
  const Fd null = Above2(open("/dev/null", O_RDWR | O_CLOEXEC));
  for (int standard = 0; standard <= STDERR_FILENO; standard++) dup2(null.Get(), standard);
  const Fd all = Open("/proc/self/fd", O_RDONLY | O_DIRECTORY);
  std::vector<int> stays = kept;
  stays.insert(stays.end(), {null.Get(), all.Get(), begins.in.Get()});
  for (const FolderEntry &entry : ListFolder(all.Get()).value_or(std::vector<FolderEntry>()))
    if (const int fd = ParseNumber<int>(entry.name).value_or(0);
        fd > STDERR_FILENO && std::find(stays.begin(), stays.end(), fd) == stays.end())
      close(fd);
  WriteAll(begins.in.Get(), "\n");
  return 0;
}

ChangeWatcher::ChangeWatcher(const Fd &kept, bool isNew, void (*finish)(Fd kept)) {
  if (!isNew && JoinWatcher()) return;
  if (!IsLifeOpen()) life.Release();
  // Changes that go on have the new watcher, too: the one before is dead, or has nothing more to finish.
  const int others = watchedProcess == getpid() ? std::max(shared->changes.exchange(0), 0) : 0;
  life = Above2(memfd_create("changes", MFD_CLOEXEC));
  if (shared) munmap(shared, sizeof *shared);
  void *const memory = mmap(nullptr, sizeof *shared, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
  shared = memory == MAP_FAILED ? nullptr : new (memory) Shared;
  watchedProcess = 0;
  if (!shared || fstat(life.Get(), &lifeStatus) != 0 || !LockLife(kProcess, F_SETLK)) return;
  shared->changes += others;
  Fd copy = KeptFromForks::Opened([&kept] { return Fd(fcntl(kept.Get(), F_DUPFD_CLOEXEC, STDERR_FILENO + 1)); });
  const pid_t watcher = ForkWatcher({life.Get(), copy.Get()});
  if (watcher > 0) watchedProcess = getpid();
  if (watcher != 0) return;
  Watch();
  if (shared->changes > 0) finish(std::move(copy));
  _exit(0);
}

ChangeWatcher::~ChangeWatcher() {
  if (watchedProcess == getpid()) shared->changes--;
}
