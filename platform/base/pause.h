#pragma once

#include <errno.h>
#include <stdint.h>
#include <time.h>

// Sleeps to the end, whatever signals the caller's process handles meanwhile: usleep and sleep end with the first one.
inline void Pause(int64_t microseconds) {
  timespec left{};
  left.tv_sec = static_cast<time_t>(microseconds / 1'000'000);
  left.tv_nsec = static_cast<long>(microseconds % 1'000'000 * 1000);
  while (nanosleep(&left, &left) != 0 && errno == EINTR) continue;
}
