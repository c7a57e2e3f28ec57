// Pipes whose end tells that the process at the other side has ended.
#pragma once

#include <pthread.h>

#include "base/forks.h"
#include "base/system.h"

// A descriptor above those that a program gets: its caller may have closed 0 to 2.
inline Fd Above2(int fd) {
  Fd owner(fd);
  return fd < 0 || fd > STDERR_FILENO ? std::move(owner) : Fd(fcntl(fd, F_DUPFD_CLOEXEC, STDERR_FILENO + 1));
}

// Another thread of the caller may fork while the pipe is open. Its child, which may run for hours, would keep the pipe open: it
// gets /dev/null at both places instead.
struct Pipe {
  Fd out, in;

  Pipe() {
    [[maybe_unused]] static const int atFork = pthread_atfork(BeforeFork, AfterFork, LeaveToParent);
    const ForkLock::Hold hold(forks);
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) return;
    out = Above2(ends[0]);
    in = Above2(ends[1]);
    struct stat status;
    if (!*this || fstat(out.Get(), &status) != 0) return;
    for (Made &old : made)
      if (!old.IsOpen()) {
        old = {{out.Get(), in.Get()}, status.st_ino, pthread_self()};
        return;
      }
  }
  explicit operator bool() const { return out && in; }

 private:
  struct Made {
    int ends[2];
    ino_t inode;
    pthread_t thread;

    bool IsOpenAt(int fd) const {
      struct stat status;
      return inode != 0 && fstat(fd, &status) == 0 && S_ISFIFO(status.st_mode) && status.st_ino == inode;
    }
    bool IsOpen() const { return IsOpenAt(ends[0]) || IsOpenAt(ends[1]); }
  };

  static void BeforeFork() { forks.Take(); }
  static void AfterFork() { forks.Leave(); }
  static void LeaveToParent() {
    for (const Made &each : made)
      for (const int end : each.ends) {
        if (pthread_equal(each.thread, pthread_self()) || !each.IsOpenAt(end)) continue;
        const Fd null = Open("/dev/null", O_RDWR);
        if (dup3(null.Get(), end, O_CLOEXEC) < 0) close(end);
      }
    forks.Leave();
  }

  static inline ForkLock forks;
  static inline Made made[128];  // those that are closed make room
};
