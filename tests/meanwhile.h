// What another process does over and over, from one look of the test to the next.
#pragma once

#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

class Meanwhile {
 public:
  template <class Work>
  explicit Meanwhile(const Work &work) : worker_(fork()) {
    while (worker_ == 0) work();
  }
  ~Meanwhile() {
    if (worker_ > 0 && kill(worker_, SIGKILL) == 0) waitpid(worker_, nullptr, 0);
  }
  Meanwhile(const Meanwhile &) = delete;
  Meanwhile &operator=(const Meanwhile &) = delete;

 private:
  pid_t worker_;
};
