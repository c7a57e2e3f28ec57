// Callers whose other threads fork at any moment.
#include "base/change.h"
#include "base/pipe.h"
#include "common/as_user.h"

#include <signal.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <time.h>

#include "tests/forking_thread.h"

namespace {

// The classes are bits 4 to 31 of a lock word, which makes 28. The low four bits are left to the
// kind of lock.
constexpr int kClasses = 28, kFiles = 200;

std::string FileOf(int number) { return Format("/tmp/lock%d", number); }

// Where a file that both the library and the caller have had open is in a forked child.
int PlaceInChild(const Fd &file) {
  // A forked child shares the offset of an inherited file and returns it as its exit status, so it
  // has to stay below 255. If the number is closed in the child, lseek gives -1, which arrives as
  // 255.
  const pid_t child = fork();
  if (child == 0) _exit(static_cast<int>(lseek(file.Get(), 0, SEEK_CUR)));
  int status = -1;
  waitpid(child, &status, 0);
  return WEXITSTATUS(status);
}

// All users, groups and the mask of a process.
std::string Rights() {
  uid_t users[3];
  gid_t groups[3], more[32];
  getresuid(&users[0], &users[1], &users[2]);
  getresgid(&groups[0], &groups[1], &groups[2]);
  // The mask can be read only by setting it, so it is 0 for a moment, for the other threads of the
  // process too.
  const mode_t mask = umask(0);
  umask(mask);
  std::string text =
      Format("%u %u %u, %u %u %u, %o,", users[0], users[1], users[2], groups[0], groups[1], groups[2], mask);
  for (int i = 0, count = getgroups(32, more); i < count; i++) text += Format(" %u", more[i]);
  return text;
}

// Runs the work in a forked child and gives back its text, or ? if it can't be read. Reading comes
// before waiting, since a text larger than the pipe would otherwise block the child while the
// parent waits for its end.
template <class Work>
std::string InChild(const Work &work) {
  Pipe pipe;
  const pid_t child = fork();
  if (child == 0) {
    WriteAll(pipe.in.Get(), work());
    _exit(0);
  }
  pipe.in.Reset();
  const std::string text = ReadAll(pipe.out.Get()).value_or("?");
  waitpid(child, nullptr, 0);
  return text;
}

}  // namespace

TEST("what a killed process had locked is free, whatever its other thread was forking") {
  if (IsEmulated()) TestSkipped("the emulator crashes when two threads fork at once");
  for (int round = 0; round < 5; round++) {
    const pid_t holder = fork();
    if (holder == 0) {
      const ForkingThread forker;
      int fd;
      // A lock that can't be taken ends the holder with 1, which the parent sees as 256 and not as
      // SIGKILL.
      for (int i = 0; i < kClasses; i++)
        if (TLIBCFileLock(1U << (4 + i) | TLIBC_LOCK_EXCLUSIVE, 0) != 0) _exit(1);
      for (int i = 0; i < kFiles; i++)
        if (TLIBCFileLockByFile(FileOf(i).c_str(), 1, &fd) != 1) _exit(1);
      // A killed process runs no cleanup, so the locks can go only with its open files. A worker
      // that still had one of these files would keep its lock.
      raise(SIGKILL);
    }
    int status;
    waitpid(holder, &status, 0);
    EQUAL(status, SIGKILL);
    EQUAL(TLIBCFileLock(~0xFU | TLIBC_LOCK_EXCLUSIVE, 10), 0);
    TLIBCFileUnlock(~0U);
    for (int i = 0, fd; i < kFiles; i++) {
      EQUAL(TLIBCFileLockTimeByFile(FileOf(i).c_str(), 1, &fd, 10), 1);
      TLIBCFileUnlockByFile(fd);
    }
  }
}

TEST("a fork waits for no worker but its own") {
  int fd;
  EQUAL(TLIBCFileLockByFile("/tmp/lock", 1, &fd), 1);
  const time_t begin = time(nullptr);
  std::optional<ForkingThread> forker(std::in_place);
  std::atomic<bool> ends{false};
  std::atomic<int> round{0};
  std::thread other([&] {  // forks without the C library's handlers, as some programs do
    // The 300 forks are spread over the 50 rounds of the main loop, 6 for each: in round 2, for
    // example, the thread pauses once i is above 12.
    for (int i = 0; i < 300 && !ends; i++) {
      // _Fork() runs no fork handlers, so this child keeps what was open and sleeps for 100
      // seconds. A fork that waited for it would break the limit of 60 below.
      if (_Fork() == 0) usleep(100000000), _exit(0);
      while (i > 6 * round && !ends) usleep(100);
    }
  });
  for (int i = 0; i < 50; i++, round++) {
    const pid_t child = i % 2 ? fork() : TLIBCProcForkChildNoWait();
    if (child == 0) _exit(0);
    CHECK(child > 0);
  }
  ends = true;
  other.join();
  // The other forking thread ends before the time is taken, so a wait of its own would count too.
  forker.reset();
  CHECK(time(nullptr) - begin < 60);
}

TEST("a worker has the files of its caller, also one that the library had open before") {
  Put("/tmp/file", "text");
  int old = -1;
  // Only the number is kept. That the next open gets the same one shows that the file has been
  // closed by then.
  std::thread([&] { old = KeptFromForks::Opened([] { return Open("/tmp/file", O_RDWR); }).Get(); }).join();
  Fd own = Open("/tmp/file", O_RDWR);
  EQUAL(own.Get(), old);
  // Offset 3 marks the caller's file: another file opened at that number would most likely stand
  // at 0.
  lseek(own.Get(), 3, SEEK_SET);
  EQUAL(PlaceInChild(own), 3);
  own.Reset();

  EQUAL(TLIBCFileLockByFile("/tmp/file", 1, &old), 1);
  // This bypasses the library's unlock call, so the library may still know the number when the
  // caller's next file gets it.
  close(old);
  own = Open("/tmp/file", O_RDWR);
  EQUAL(own.Get(), old);
  lseek(own.Get(), 3, SEEK_SET);
  EQUAL(PlaceInChild(own), 3);
}

TEST("a worker keeps no lock of a caller that has no descriptor left") {
  const auto forkWithout = [](int last) {
    // The limit ends just above the highest number in use: with last = 5 the numbers 0 to 5 are
    // allowed, so the fork can open nothing more.
    const rlimit few = {static_cast<rlim_t>(last) + 1, 1024}, enough = {1024, 1024};
    setrlimit(RLIMIT_NOFILE, &few);
    // The worker sleeps on and would hold any lock that it had inherited.
    if (fork() == 0) pause();
    setrlimit(RLIMIT_NOFILE, &enough);
  };
  std::optional<ChangeLock> lock;
  std::thread([&] { lock.emplace("/tmp/file", 0); }).join();
  // dup() takes the lowest free number, so all below it are in use and the limit leaves no gap.
  const Fd next(dup(0));
  forkWithout(next.Get());
  lock.reset();  // that closes it, no more, as its thread has ended
  EQUAL(ChangeLock("/tmp/file", 10).Code(), 0);

  int fd;
  EQUAL(TLIBCFileLockByFile("/tmp/lock", 1, &fd), 1);
  forkWithout(fd);
  close(fd);
  EQUAL(TLIBCFileLockTimeByFile("/tmp/lock", 1, &fd, 10), 1);
}

TEST("nobody forks while a file is opened that is kept from workers, and neither waits for the other longer") {
  std::atomic<bool> hasForked{false};
  std::thread forker;
  KeptFromForks::While([&] {
    forker = std::thread([&] {
      if (fork() == 0) _exit(0);
      hasForked = true;
    });
    // The thread gets 200 ms to reach its fork, which has to stay blocked as long as While() runs.
    usleep(200000);
    CHECK(!hasForked);
    // Taking root's rights must not wait for the blocked fork. If each waited for the other, the
    // alarm would end the process.
    alarm(2);
    const AsRoot root;  // it may be opened as root
  });
  forker.join();
  // A fork that left something locked behind it would make this second call hang until the alarm.
  KeptFromForks::While([] {});
}

TEST("a child has the pipes of the thread that forks it, and forks from its own threads") {
  Pipe pipe;
  const pid_t child = fork();
  if (child == 0) {
    // A child does not inherit an alarm, so it sets its own. If the fork in its thread hung, it
    // would die before it wrote the x.
    alarm(2);
    std::thread([] {
      if (fork() == 0) _exit(0);
    }).join();
    WriteAll(pipe.in.Get(), "x");
    _exit(0);
  }
  pipe.in.Reset();
  EQUAL(ReadAll(pipe.out.Get()).value_or(""), "x");
}

TEST("workers of a user's program are the user's, though the library acts as root while they are forked") {
  if (IsEmulated()) TestSkipped("the emulator crashes when two threads fork at once");
  int wrong[2];
  CHECK(pipe2(wrong, O_CLOEXEC) == 0);
  const pid_t program = fork();
  if (program == 0) {
    umask(077);
    // The group goes first, as user 1000 may no longer change it. Only the effective ids change,
    // so the way back to root stays open.
    if (setegid(1000) != 0 || seteuid(1000) != 0) _exit(1);
    std::atomic<bool> ends{false};
    std::thread forker([&] {
      for (int i = 0; i < 300; i++) {
        const pid_t worker = fork();
        if (worker == 0) {
          // Names the first thing that is wrong. A worker with the right user, group and mask
          // writes nothing, so the pipe has to be empty at the end.
          const char *is = geteuid() != 1000 ? "user " : getegid() != 1000 ? "group " : umask(0) != 077 ? "mask " : "";
          WriteAll(wrong[1], is);
          _exit(0);
        }
        waitpid(worker, nullptr, 0);
      }
      ends = true;
    });
    // Root's rights are taken twice, one inside the other, and dropped again as often as possible,
    // so that forks of the other thread fall in between.
    while (!ends) {
      { const AsRoot root, again; }
      sched_yield();  // where there is one processor, the other thread would hardly have its turn
    }
    forker.join();
    _exit(geteuid() == 1000 && umask(0) == 077 ? 0 : 1);
  }
  // While the parent has a writing end of its own, ReadAll would not come to an end.
  close(wrong[1]);
  int status = -1;
  EQUAL(waitpid(program, &status, 0), program);
  EQUAL(status, 0);
  EQUAL(ReadAll(wrong[0]).value_or("?"), "");
}

TEST("a child has the rights that the library borrows only when the same thread forks it") {
  Put("/etc/group", "users:x:100:\nstaff:x:200:bob\n");
  const gid_t group = 300;
  for (const uid_t real : {0, 1000}) {
    const std::string wrong = InChild([&]() -> std::string {
      umask(077);
      // The user goes last, since the calls before it need root's rights. The saved ids stay 0, so
      // the library can become root again, whether the real user is 0 or 1000.
      if (setgroups(1, &group) != 0 || setresgid(real, 1000, 0) != 0 || setresuid(real, 1000, 0) != 0) return "no user";
      const std::string own = Rights();
      std::string found;
      // Looks at one moment from three sides: this thread must act as the given user, a child that
      // it forks must have the same rights, and what another thread forks must have the caller's
      // own. The other thread's look goes through a child's child, so the rights must also last
      // over a second fork.
      const auto look = [&](uid_t acting) {
        std::string other;
        std::thread([&] { other = InChild([] { return InChild(Rights); }); }).join();
        if (geteuid() != acting) found += Format("acts as %u, not %u; ", geteuid(), acting);
        if (const std::string same = InChild(Rights); same != Rights())
          found += Format("%s, not %s; ", same.c_str(), Rights().c_str());
        if (other != own) found += Format("%s of another thread, not %s; ", other.c_str(), own.c_str());
      };
      {
        // Root, bob and root again lie one inside the other. They are dropped in the opposite
        // order at the end of the block, after which the caller must be 1000 again.
        const AsRoot root;
        look(0);
        const AsUser bob("bob", 1027, 100);
        look(1027);
        const AsRoot again;
        look(0);
      }
      look(1000);
      return found;
    });
    EQUAL(wrong, "");
  }
}
