// Threads of the caller that fork while another one calls the library.
#pragma once

#include <pthread.h>
#include <unistd.h>

#include <atomic>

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
    int tries = 0;
    for (pthread_t none{}; !holder_.compare_exchange_strong(none, self) && none != self; none = {}) {
      if (++tries == 20'000) return holder_.store(self);
      usleep(100);  // or less, as signals may come all the time
    }
  }
  void Leave() {
    pthread_t self = pthread_self();
    holder_.compare_exchange_strong(self, pthread_t{});
  }

 private:
  std::atomic<pthread_t> holder_{};
};
