// Threads of the caller that fork while another one calls the library.
#pragma once

#include <pthread.h>

#include <atomic>

#include "base/deadline.h"
#include "base/system.h"

// Keeps a fork, between its handlers, and changes of what a forked child gets apart. Nobody waits long: a process between, which
// shares this memory, may have been killed while it had the lock. A child has its parent's lock, as its thread has the same number.
class ForkLock {
 public:
  class Hold {
   public:
    explicit Hold(ForkLock &lock) : lock_(lock) { lock_.Take(); }
    ~Hold() { lock_.Leave(); }
    Hold(const Hold &) = delete;
    Hold &operator=(const Hold &) = delete;

   private:
    ForkLock &lock_;
  };

  void Take() {
    const pthread_t self = pthread_self();
    Deadline end(3);
    for (pthread_t none{}; !holder_.compare_exchange_strong(none, self) && none != self; none = {})
      if (!end.Sleep()) return holder_.store(self);
  }
  void Leave() {
    pthread_t self = pthread_self();
    holder_.compare_exchange_strong(self, pthread_t{});
  }

 private:
  std::atomic<pthread_t> holder_{};
};

// Descriptors whose last close says something: that a process has ended, or that it has a lock no longer. A child that another
// thread forks may run for hours, so it gets /dev/null in their places. Children of the thread that made them keep them.
class KeptFromForks {
 public:
  // Calls open(), which names what it has opened to Add: no other thread forks in between.
  template <class Open>
  static void While(const Open &open) {
    WatchForks();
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
    struct stat status;
    if (fd && fstat(fd.Get(), &status) == 0)
      kept[static_cast<size_t>(fd.Get()) % std::size(kept)] = {fd.Get(), status.st_dev, status.st_ino, pthread_self()};
  }

 private:
  struct Kept {  // until it is closed: then its number may be another file's
    int fd;
    dev_t device;
    ino_t inode;
    pthread_t thread;
  };

  static void WatchForks() {
    [[maybe_unused]] static const int atFork = pthread_atfork(BeforeFork, AfterFork, LeaveToParent);
  }
  static void BeforeFork() { forks.Take(); }
  static void AfterFork() { forks.Leave(); }
  static void LeaveToParent() {
    for (const Kept &each : kept) {
      struct stat status;
      if (each.inode == 0 || pthread_equal(each.thread, pthread_self()) || fstat(each.fd, &status) != 0 ||
          status.st_dev != each.device || status.st_ino != each.inode)
        continue;
      const Fd null = Open("/dev/null", O_RDWR);
      if (dup3(null.Get(), each.fd, O_CLOEXEC) < 0) close(each.fd);
    }
    forks.Leave();
  }

  static inline ForkLock forks;
  static inline Kept kept[1024];
};
