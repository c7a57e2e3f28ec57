// Whether the tests run on an emulated processor, which traces no processes and passes on not all that they ask.
#pragma once

#include <stdlib.h>
#include <string.h>

inline bool IsEmulated() {
  const char *emulator = getenv("EMULATOR");  // or what else the tests' program begins with
  return emulator && strstr(emulator, "qemu");
}
