#pragma once

#include <time.h>

// Whether a copy has its file's time, cut to the units of its file system: two seconds are the coarsest, then 10 milliseconds.
inline bool HasSameTime(const timespec &file, const timespec &copy) {
  if (copy.tv_nsec == 0) return copy.tv_sec == file.tv_sec || copy.tv_sec == (file.tv_sec & ~time_t{1});
  const long unit = copy.tv_nsec % 10'000'000 == 0 ? 10'000'000 : 1000;
  return copy.tv_sec == file.tv_sec && copy.tv_nsec <= file.tv_nsec && copy.tv_nsec >= file.tv_nsec / unit * unit;
}
