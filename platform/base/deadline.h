// Waiting for what has no descriptor to poll: for (Deadline end(5); !Ready();) if (!end.Sleep()) return FAIL(...);
#pragma once

#include <time.h>
#include <unistd.h>

#include <algorithm>

class Deadline {
 public:
  explicit Deadline(int seconds) : end_(Now() + seconds * 1000LL) {}

  // Sleeps a moment, a longer one each time; false when the time is over.
  bool Sleep() {
    if (Now() >= end_) return false;
    usleep(pause_ * 1000);
    pause_ = std::min(pause_ * 2, 16U);
    return true;
  }

 private:
  static long long Now() {
    struct timespec now {};
    clock_gettime(CLOCK_MONOTONIC, &now);
    return now.tv_sec * 1000LL + now.tv_nsec / 1000000;
  }

  long long end_;  // in milliseconds
  unsigned int pause_ = 1;
};
