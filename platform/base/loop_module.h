// The kernel's loop devices may be in a module that nobody has needed yet.
#pragma once

#include <unistd.h>

#include "tebocore.h"

inline constexpr char kLoopControl[] = "/dev/loop-control";

inline void LoadLoopModule() {
  if (access(kLoopControl, F_OK) != 0) TLIBCExec("/sbin/modprobe", "loop", nullptr);
}
