#pragma once

#include <sys/wait.h>

#include "tests/test.h"

// Another process that has a file open and goes on writing to it, as long as it may. It ends by a signal only.
inline pid_t StartWriter(const std::string &path) {
  const pid_t writer = fork();
  if (writer == 0) {
    const Fd file = Open(path.c_str(), O_WRONLY | O_CREAT);
    for (;; usleep(20'000))
      if (write(file.Get(), "data", 4) < 0) pause();
  }
  while (access(path.c_str(), F_OK) != 0) usleep(10'000);
  return writer;
}
