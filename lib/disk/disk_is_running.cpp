#include "common/common.h"

#include <tebosdk/disk.h>

int TEBODiskIsRunning(const char *path) {
  const AsRoot root;
  if (!path) return 0;
  const auto state = ReadFirstLine(Format("/sys/block/%s/device/state", BaseName(path)));
  return state && state->starts_with("running");
}
