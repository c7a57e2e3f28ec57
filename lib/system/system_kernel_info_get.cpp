#include "common/common.h"

#include <sys/utsname.h>
#include <tebosdk/system.h>

#include <tuple>

int TEBOCheckModule(const char *name) {
  const AsRoot root;
  if (INVALID(!name)) return -1;
  const auto modules = ReadFile("/proc/modules");
  if (!modules) return RECORD(kErrOpen);
  const auto words = Split(*modules);
  return std::find(words.begin(), words.end(), name) != words.end();
}

int TEBOKernelInfoGet(TEBO_KERNEL_INFO *info) {
  if (INVALID(!info)) return -1;
  utsname kernel;
  if (uname(&kernel) != 0) return RECORD(kErrQuery), FAILED_BY("Failed to get uname data. %s", strerror(errno));
  if (sscanf(kernel.release, "%d.%d.%d", &info->major, &info->minor, &info->patch) != 3)
    return RECORD(kErrMalformed), FAILED_BY("Failed to get strsep. %s", kernel.release);
  info->build = kernel.version[0] ? atoi(kernel.version + 1) : 0;  // "#2555 SMP ..."
  CopyText(info->machine, sizeof info->machine, kernel.machine);
  return 0;
}

int TEBOKernelVersionCheck(int major, int minor, int patch) {
  TEBO_KERNEL_INFO kernel;
  if (TEBOKernelInfoGet(&kernel) < 0) return 0;
  return std::tie(kernel.major, kernel.minor, kernel.patch) >= std::tie(major, minor, patch);
}
