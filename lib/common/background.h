// Work that the caller doesn't wait for.
#pragma once

#include <syslog.h>
#include <tebocore.h>
#include <tebosdk/error.h>

#include "common/failure.h"

// Does the work in a process of its own, which keeps nothing of the caller's open: who reads the caller's output waits for
// its end, and a port that it listens at is free when it has ended. 0 or -1.
template <class Work>
int InBackground(const Work &work, Place caller = Here()) {
  const pid_t child = TLIBCProcForkChildNoWait();
  if (child < 0) return FAIL_AT(caller, kErrFork, "Failed to fork(). errno=[%d/%m]", errno);
  if (child > 0) return 0;
  setsid();  // the end of the caller's terminal is not its own
  TLIBCFileCloseLock();
  closelog();
  if (close_range(0, ~0U, 0) != 0)  // a kernel before 5.9
    for (int fd = 0, end = static_cast<int>(sysconf(_SC_OPEN_MAX)); fd < end; fd++) close(fd);
  for (int fd = STDIN_FILENO; fd <= STDERR_FILENO; fd++) open("/dev/null", O_RDWR);  // the lowest numbers, in turn
  work();
  _exit(0);
}
