#include "common/common.h"

#include <tebosdk/swap.h>

int TEBOSwapOn(const char *path, int on) {
  const AsRoot root;
  if (!path) return FAIL(kErrBadParameter, "Bad parameters");
  if (TEBOIsSwapEnable(path) == on) return 0;
  const Arguments command = {on ? "/sbin/swapon" : "/sbin/swapoff", path};
  const int status = Run(command);
  return status == 0 ? 0 : FAIL(kErrCommand, "system[%s] failed! ret=[%d]", CommandLine(command).c_str(), status);
}
