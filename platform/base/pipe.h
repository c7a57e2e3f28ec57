// Pipes whose end tells that the process at the other side has ended.
#pragma once

#include "base/forks.h"
#include "base/system.h"

// A descriptor above those that a program gets: its caller may have closed 0 to 2.
inline Fd Above2(int fd) {
  Fd owner(fd);
  return fd < 0 || fd > STDERR_FILENO ? std::move(owner) : Fd(fcntl(fd, F_DUPFD_CLOEXEC, STDERR_FILENO + 1));
}

// Children that other threads of the caller fork meanwhile don't keep it open.
struct Pipe {
  Fd out, in;

  Pipe() {
    KeptFromForks::While([this] {
      int ends[2];
      if (pipe2(ends, O_CLOEXEC) != 0) return;
      out = Above2(ends[0]);
      in = Above2(ends[1]);
      KeptFromForks::Add(out);
      KeptFromForks::Add(in);
    });
  }
  explicit operator bool() const { return out && in; }
};
