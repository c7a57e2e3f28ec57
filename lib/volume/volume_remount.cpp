/*
 * Switches a mounted file system between writable (mode 1) and read-only (mode 2) by running mount
 * with a remount option.
 */
#include "common/common.h"

#include <tebosdk/volume.h>

int TEBOVolRemount(const char *path, int mode) {
  const AsRoot root;
  if (!path || (mode != 1 && mode != 2)) return RECORD(kErrBadParameter);
  const Arguments command = {"/bin/mount", "-o", mode == 1 ? "remount,rw" : "remount,ro", path};
  return Run(command) == 0 ? 0 : FAIL(kErrCommand, "Failed to '%s'", CommandLine(command).c_str());
}
