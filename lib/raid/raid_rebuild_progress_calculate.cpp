/*
 * Adds up the sync progress of several arrays. Idle ones add nothing, so the total may be 0 and
 * needs a check before dividing. A failure ends the loop and leaves the sums reached so far.
 */
#include "common/common.h"

#include "raid/raid_internal.h"

int RAIDRebuildProgressCalculate(PTLIBSZLIST mdPaths, uint64_t *done, uint64_t *total) {
  const AsRoot root;
  if (INVALID(!mdPaths || !done || !total)) return -1;
  *done = *total = 0;
  for (int i = 0; i < mdPaths->count; i++) {
    const char *path = mdPaths->items[i];
    const Fd array = Open(path, O_RDONLY);
    if (!array) return FAIL(kErrOpen, "Failed to open %s, errno=%m", path);
    RAID_REBUILD rebuild;
    if (RAIDRebuildStatusGet(array.Get(), &rebuild) < 0)
      return FAILED("Failed to get rebuilding status for %s, errno=0X%X", path, TLIBCErrGet());
    *done += rebuild.done;
    *total += rebuild.total;
  }
  return 0;
}
