// Work that the caller doesn't wait for.
#pragma once

#include <fcntl.h>
#include <syslog.h>
#include <tebocore.h>
#include <tebosdk/error.h>

#include "common/failure.h"

inline constexpr int kAnswers = STDERR_FILENO + 1;

// Does the work in a process of its own, which keeps nothing of the caller's open: else a reader of the caller's output
// would wait for this process, too, and a port that the caller listens at would stay in use after the caller's end. The
// descriptor `answers`, by which the caller hears from it, becomes its kAnswers. 0 or -1.
template <class Work>
int InBackground(const Work &work, int answers = -1, Place caller = Here()) {
  const pid_t child = TLIBCProcForkChildNoWait();
  if (child < 0) return FAIL_AT(caller, kErrFork, "Failed to fork(). errno=[%d/%m]", errno);
  if (child > 0) return 0;
  setsid();  // the end of the caller's terminal is not its own
  TLIBCFileCloseLock();
  closelog();
  int kept = kAnswers;
  if (answers >= 0) dup3(answers, kept++, O_CLOEXEC);         // it may be there already
  if (close_range(static_cast<unsigned>(kept), ~0U, 0) != 0)  // a kernel before 5.9
    for (int fd = kept, end = static_cast<int>(sysconf(_SC_OPEN_MAX)); fd < end; fd++) close(fd);
  for (int fd = STDIN_FILENO; fd <= STDERR_FILENO; fd++) close(fd);
  for (int fd = STDIN_FILENO; fd <= STDERR_FILENO; fd++) open("/dev/null", O_RDWR);  // the lowest numbers, in turn
  work();
  _exit(0);
}
