#include "common/common.h"

#include <tebosdk/system.h>

int TEBOSysBlkDevReadAheadSet(const char *device, unsigned int sectors) {
  const AsRoot root;
  if (INVALID(!device)) return -1;
  const int status = Run({"/sbin/blockdev", "--setra", std::to_string(sectors), device});
  return status == 0 ? 0 : FAIL(kErrCommand, "Failed to set the read-ahead of %s, status=%d", device, status);
}
