// A thread that forks workers while another one calls the library. They stay, with whatever was open at their beginning.
#pragma once

#include <signal.h>
#include <sys/wait.h>

#include <atomic>
#include <thread>

#include "tests/emulated.h"
#include "tests/test.h"

class ForkingThread {
 public:
  explicit ForkingThread(useconds_t pause = 0) {
    if (IsEmulated()) TestSkipped("the emulator crashes when two threads fork at once");
    thread_ = std::thread([this, pause] {
      for (int i = 0; i < 300 && !ends_; i++) {
        workers_[i] = fork();
        if (workers_[i] == 0) usleep(100000000), _exit(0);
        begins_ = true;
        usleep(pause);
      }
    });
    // A thread's first steps allocate. The address sanitizer's allocator, unlike the C library's, stays locked in whatever
    // is forked meanwhile.
    while (!begins_) usleep(1000);
  }
  ~ForkingThread() {
    ends_ = true;
    thread_.join();
    for (const pid_t worker : workers_)
      if (worker > 0 && kill(worker, SIGKILL) == 0) waitpid(worker, nullptr, 0);
  }
  ForkingThread(const ForkingThread &) = delete;
  ForkingThread &operator=(const ForkingThread &) = delete;

 private:
  std::atomic<bool> begins_{false}, ends_{false};
  pid_t workers_[300] = {};
  std::thread thread_;
};
