// Threads of the caller that fork while another one calls the library.
#pragma once

#include <signal.h>

#include "base/as_root.h"  // its handlers stand outside of those below, as something may be opened as root
#include "base/system.h"

// An open file, to be known again until it is closed: then its number may be another file's, or the caller's own look at this one.
// So it has a mark: the signal for asynchronous input, which nobody asks it for.
struct MarkedFile {
  int fd = 0;
  dev_t device = 0;
  ino_t inode = 0;  // of none

  MarkedFile() = default;
  explicit MarkedFile(const Fd &file) {
    struct stat status;
    if (fstat(file.Get(), &status) == 0 && fcntl(file.Get(), F_SETSIG, SIGIO) == 0)
      fd = file.Get(), device = status.st_dev, inode = status.st_ino;
  }
  bool IsOpen() const {
    struct stat status;
    return inode != 0 && fcntl(fd, F_GETSIG) > 0 && fstat(fd, &status) == 0 && status.st_dev == device &&
           status.st_ino == inode;
  }
};

// Descriptors whose last close says something: that a process has ended, or that it has a lock no longer. A child that another
// thread forks may run for hours, so it gets /dev/null in their places. Children of the thread that made them keep them.
class KeptFromForks {
 public:
  // Calls open(), which names what it has opened to Add: no other thread forks in between.
  template <class Open>
  static void While(const Open &open) {
    const ForkLock::Hold hold(forks);
    open();
  }
  // The same for one: KeptFromForks::Opened([] { return Open(path, flags); })
  template <class Open>
  static Fd Opened(const Open &open) {
    Fd fd;
    While([&] { Add(fd = open()); });
    return fd;
  }
  static void Add(const Fd &fd) {
    if (fd) kept[static_cast<size_t>(fd.Get()) % std::size(kept)] = {MarkedFile(fd), pthread_self()};
  }

 private:
  struct Kept {
    MarkedFile file;
    pthread_t thread;
  };

  static void BeforeFork() { forks.Take(); }
  static void AfterFork() { forks.Leave(); }
  static void LeaveToParent() {
    for (const Kept &each : kept) {
      if (pthread_equal(each.thread, pthread_self()) || !each.file.IsOpen()) continue;
      const Fd null = Open("/dev/null", O_RDWR);
      if (dup3(null.Get(), each.file.fd, O_CLOEXEC) < 0) close(each.file.fd);
    }
    forks.Leave();
  }

  static inline ForkLock forks;
  static inline Kept kept[1024];
  static inline const int atFork = pthread_atfork(BeforeFork, AfterFork, LeaveToParent);
};
