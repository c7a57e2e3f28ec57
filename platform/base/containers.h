// The kernel shows a machine the processes of its containers, too, and their daemons have the names of its own.
#pragma once

#include "base/system.h"

// Whether a process lives in another PID namespace than the caller. Where that can't be told it counts as the machine's own:
// a caller who may not look at a process can't end it either.
inline bool IsInContainer(pid_t pid) {
  struct stat own, other;
  return stat("/proc/self/ns/pid", &own) == 0 && stat(Format("/proc/%d/ns/pid", pid).c_str(), &other) == 0 &&
         own.st_ino != other.st_ino;
}
