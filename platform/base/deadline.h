// Waiting for what has no descriptor to poll: for (Deadline end(5); !Ready();) if (!end.Sleep()) return FAIL(...);
#pragma once

#include <limits.h>
#include <poll.h>

#include <algorithm>
#include <span>

#include "base/pause.h"

class Deadline {
 public:
  explicit Deadline(int seconds) : end_(Now() + seconds * 1000LL) {}
  static Deadline Never() { return Deadline(INT_MAX); }

  bool IsNever() const { return end_ - Now() > INT_MAX; }
  bool IsOver() const { return Now() >= end_; }

  // Sleeps a moment, a longer one each time; false when the time is over.
  bool Sleep() {
    if (IsOver()) return false;
    Pause(pause_ * 1000);
    pause_ = std::min(pause_ * 2, 16);
    return true;
  }

  // Waits until one of the descriptors can be read, or has come to its end; false when the time is over.
  bool WaitFor(std::span<pollfd> wanted) const {
    int ready;
    do ready = poll(wanted.data(), wanted.size(), static_cast<int>(std::clamp(end_ - Now(), 0LL, 1LL * INT_MAX)));
    while (ready < 0 || (ready == 0 && !IsOver()));
    return ready > 0;
  }
  bool WaitFor(int fd) const {
    pollfd wanted[] = {{fd, POLLIN, 0}};
    return WaitFor(wanted);
  }

 private:
  static long long Now() {
    struct timespec now {};
    clock_gettime(CLOCK_MONOTONIC, &now);
    return now.tv_sec * 1000LL + now.tv_nsec / 1000000;
  }

  long long end_;  // in milliseconds
  int pause_ = 1;
};
