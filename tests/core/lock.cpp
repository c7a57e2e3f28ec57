#include <signal.h>
#include <sys/sem.h>
#include <sys/wait.h>

#include "tests/test.h"

// What the function gives in another process.
template <class Act>
static int Elsewhere(Act act) {
  const pid_t pid = fork();
  if (pid == 0) _exit(act());
  int status = 0;
  waitpid(pid, &status, 0);
  return WEXITSTATUS(status);
}

static bool OthersCan(unsigned int classAndMode) {
  return Elsewhere([=] { return TLIBCFileLock(classAndMode, 0) == 0; });
}

// Another process that does the first thing, then waits for Go() and does the second.
template <class First, class Second>
class Other {
 public:
  Other(First first, Second second) {
    int ready[2], go[2];
    if (pipe(ready) != 0 || pipe(go) != 0) abort();
    pid_ = fork();
    if (pid_ == 0) {
      char byte = 0;
      const bool done = first();
      if (write(ready[1], &byte, 1) != 1 || read(go[0], &byte, 1) != 1) _exit(9);
      _exit(done && second() ? 0 : 1);
    }
    char byte;
    if (read(ready[0], &byte, 1) != 1) abort();
    go_ = go[1];
  }
  void Go() {
    if (write(go_, "", 1) != 1) abort();
  }
  bool WentWell() {
    int status = -1;
    waitpid(pid_, &status, 0);
    return status == 0;
  }

 private:
  pid_t pid_;
  int go_;
};

TEST("a lock that is taken again ends with its last unlock") {
  EQUAL(TLIBCFileLock(0x806, 5), 0);
  EQUAL(TLIBCFileLock(0x805, 0), 0);
  EQUAL(TLIBCFileLock(0x8C6, 0), 0);
  EQUAL(TLIBCFileUnlock(0x8C0), 0);
  CHECK(OthersCan(0xC6));
  EQUAL(TLIBCFileUnlock(0x800), 0);
  CHECK(!OthersCan(0x805));  // still exclusive
  EQUAL(TLIBCFileUnlock(0x800), 0);
  CHECK(OthersCan(0x806));
  EQUAL(TLIBCFileUnlock(0x800), 0);  // once too often does nothing
  EQUAL(TLIBCErrGet(), 0);
}

TEST("a shared lock becomes exclusive without being let go") {
  EQUAL(TLIBCFileLock(0x45, 5), 0);
  CHECK(OthersCan(0x45) && !OthersCan(0x46));
  Other reader([] { return TLIBCFileLock(0x45, 0) == 0; }, [] { return true; });
  EQUAL(TLIBCFileLock(0x46, 0), -1);
  EQUAL(TLIBCErrGet(), kErrLock);
  reader.Go();
  CHECK(reader.WentWell());
  CHECK(!OthersCan(0x46));  // the shared lock is still there
  EQUAL(TLIBCFileLock(0x46, 5), 0);
  CHECK(!OthersCan(0x45));
}

TEST("who waits for several classes holds none of them") {
  Other holder([] { return TLIBCFileLock(0x46, 0) == 0; },
               [] { return TLIBCFileLock(0x16, 5) == 0 && TLIBCFileUnlock(0x50) == 0; });
  EQUAL(TLIBCFileLock(0x76, 0), -1);
  CHECK(OthersCan(0x36));
  holder.Go();
  EQUAL(TLIBCFileLock(0x76, 5), 0);
  CHECK(holder.WentWell());
}

TEST("a lock ends with its process, whatever that has started") {
  Elsewhere([] {
    if (TLIBCFileLock(0x46, 0) != 0) return 1;
    TLIBCExec("/bin/sh", "-c", "sleep 100 &", nullptr);
    if (system("sleep 100 &") != 0) return 1;
    if (fork() == 0) pause();
    return 0;
  });
  EQUAL(TLIBCFileLock(0x46, 2), 0);
}

TEST("a forked child has no part in its parent's locks") {
  EQUAL(TLIBCFileLock(0x46, 0), 0);
  EQUAL(Elsewhere([] { return TLIBCFileLock(0x45, 0) == 0; }), 0);
  Elsewhere([] { return TLIBCFileUnlock(0x40) + TLIBCFileCloseLock(); });
  CHECK(!OthersCan(0x45));
  // Nor does a child that lives on keep what the parent gives back.
  const pid_t child = fork();
  if (child == 0) pause();
  TLIBCFileUnlock(0x40);
  CHECK(OthersCan(0x46));
  kill(child, SIGKILL);
}

TEST("every user can lock, but only root's processes can hold root up") {
  const auto asUser = [](auto act) {
    return Elsewhere([=] { return setgid(65534) == 0 && setuid(65534) == 0 ? act() : 99; });
  };
  const auto userCan = [&](unsigned int word) { return asUser([=] { return TLIBCFileLock(word, 0) == 0; }) == 1; };
  CHECK(userCan(0x46));
  EQUAL(TLIBCFileLock(0x46, 0), 0);
  CHECK(!userCan(0x46));
  CHECK(userCan(0x806));
  // A daemon that acts for a user is still root's.
  EQUAL(Elsewhere([] { return seteuid(65534) == 0 && TLIBCFileLock(0x46, 0) == -1 && TLIBCFileLock(0x806, 0) == 0; }),
        1);
  TLIBCFileUnlock(0x40);

  Other user([] { return setuid(65534) == 0 && TLIBCFileLock(0x45, 0) == 0; }, [] { return true; });
  EQUAL(TLIBCFileLock(0x46, 0), 0);
  TLIBCFileUnlock(0x40);
  user.Go();
  CHECK(user.WentWell());

  // With a file or a link that a user made first in /tmp, that user can neither block root nor have root write
  // elsewhere.
  asUser([] { return system("cd /tmp && ln -s /etc/made link && touch file && (flock file sleep 9 &)"); });
  usleep(100000);
  int fd = -1;
  for (const char *path : {"/tmp/link", "/tmp/file"}) {
    EQUAL(TLIBCFileLockByFile(path, 1, &fd), 1);
    EQUAL(asUser([=] { return unlink(path) != 0 && open(path, O_RDONLY) < 0; }), 1);
  }
  EQUAL(TLIBCFileExist("/etc/made"), 0);
}

TEST("a writer gets his turn while others read all the time, and holds up nobody who holds a lock") {
  int ready[2];
  EQUAL(pipe(ready), 0);
  std::vector<pid_t> readers;
  for (int i = 0; i < 4; i++) {
    readers.push_back(fork());
    if (readers.back() != 0) continue;
    for (bool isFirst = true;; isFirst = false) {  // one of them holds the lock at any time
      if (TLIBCFileLock(0x45, 30) != 0) _exit(1);
      if (isFirst && write(ready[1], "", 1) != 1) _exit(1);
      usleep(50000);
      TLIBCFileUnlock(0x40);
    }
  }
  char byte;
  for (size_t i = 0; i < readers.size(); i++) EQUAL(read(ready[0], &byte, 1), 1);
  for (int i = 0; i < 5; i++) {
    EQUAL(TLIBCFileLock(0x46, 30), 0);
    TLIBCFileUnlock(0x40);
  }
  for (const pid_t reader : readers) kill(reader, SIGKILL);

  // A writer that waits for this process doesn't block the processes that this one may wait for.
  EQUAL(TLIBCFileLock(0x45, 30), 0);
  Other writer([] { return true; }, [] { return TLIBCFileLock(0x46, 60) == 0; });
  writer.Go();
  const auto takes = [](unsigned int held) {
    return Elsewhere([=] {
      timespec begin, end;
      if (held && TLIBCFileLock(held, 0) != 0) return 99;
      clock_gettime(CLOCK_MONOTONIC, &begin);
      if (TLIBCFileLock(0x45, 30) != 0) return 98;
      clock_gettime(CLOCK_MONOTONIC, &end);
      return static_cast<int>((end.tv_sec - begin.tv_sec) * 10 + (end.tv_nsec - begin.tv_nsec) / 100'000'000);
    });
  };
  int taken = 0;
  for (int i = 0; i < 100 && taken < 15; i++) taken = takes(0);  // until the writer waits
  CHECK(taken >= 15 && taken < 90);
  CHECK(takes(0x105) < 15);
  TLIBCFileUnlock(0x40);
  CHECK(writer.WentWell());
}

TEST("words without a class or a mode are refused") {
  for (const unsigned int word : {0x6U, 0x40U, 0x47U}) {
    TLIBCErrSetEx(0, "", 0);
    EQUAL(TLIBCFileLock(word, 0), -1);
    EQUAL(TLIBCErrGet(), kErrBadParameter);
  }
}

TEST("a file's lock is exclusive and ends with its descriptor") {
  int fd = -1, other = 0;
  EQUAL(TLIBCFileLockByFile("/tmp/upgrade", 1, &fd), 1);
  CHECK(fd >= 0);
  EQUAL(TLIBCFileLockByFile("/tmp/upgrade", 1, &other), -1);
  EQUAL(other, -1);
  EQUAL(TLIBCErrGet(), kErrLock);
  EQUAL(TLIBCFileUnlockByFile(fd), 1);
  EQUAL(TLIBCFileUnlockByFile(-1), -1);
  EQUAL(TLIBCFileLockByFile("/tmp/upgrade", 1, &fd), 1);
  close(fd);
  EQUAL(TLIBCFileLockByFile("/tmp/upgrade", 1, &fd), 1);
  for (int i = 0; i < 50; i++) {
    if (fork() == 0) pause();  // has the descriptor, but not the lock
    close(fd);
    EQUAL(TLIBCFileLockByFile("/tmp/upgrade", 1, &fd), 1);
  }
  EQUAL(Elsewhere([&] { return TLIBCFileUnlockByFile(fd); }), 1);
  EQUAL(TLIBCFileLockByFile("/tmp/upgrade", 1, &other), -1);
  close(fd);

  Other holder([&] { return TLIBCFileLockByFile("/tmp/upgrade", 1, &fd) == 1; }, [] { return usleep(100000) == 0; });
  holder.Go();
  EQUAL(TLIBCFileLockTimeByFile("/tmp/upgrade", 1, &fd, 5), 1);
  CHECK(holder.WentWell());
}

TEST("a semaphore lets one in and comes back when its holder dies") {
  const int semaphore = TLIBCSemOpen(0x2980298);
  CHECK(semaphore >= 0);
  EQUAL(TLIBCSemOpen(0x2980298), semaphore);
  Other holder([=] { return TLIBCSemLock(semaphore) >= 0; }, [] { return usleep(100000) == 0; });
  const pid_t waiting = fork();
  if (waiting == 0) _exit(TLIBCSemLock(semaphore) < 0);
  usleep(50000);
  EQUAL(waitpid(waiting, nullptr, WNOHANG), 0);
  holder.Go();
  int status;
  waitpid(waiting, &status, 0);  // has had it, and died
  EQUAL(status, 0);
  CHECK(TLIBCSemLock(semaphore) >= 0);
  CHECK(TLIBCSemUnlock(semaphore) >= 0);
  EQUAL(TLIBCSemUnlock(semaphore), -1);  // it is free: a second one would let in two
  CHECK(TLIBCSemClose(semaphore) >= 0);

  CHECK(semget(77, 2, IPC_CREAT | 0666) >= 0);  // and its maker was killed
  CHECK(TLIBCSemLock(TLIBCSemOpen(77)) >= 0);
  EQUAL(semctl(TLIBCSemOpen(77), 0, GETVAL), 0);  // opened again it stays taken
}
