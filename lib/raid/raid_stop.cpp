/*
 * Stops an array with "mdadm -S"; any result but 0 fails.
 */
#include "common/common.h"

#include "raid/raid_internal.h"

int RAIDStop(const char *mdPath) {
  if (!mdPath) return FAIL(kErrBadParameter, "Bad parameters");
  return RunMdadm({"-S", mdPath}) == 0 ? 0 : FAILED("Failed to mdadm stop '%s'", mdPath);
}
