#include "common/common.h"

#include "raid/raid_internal.h"

int RAIDMigrate2RAID6(const RAID_INFO *info, PTLIBSZLIST devices) {
  const AsRoot root;
  if (!info || info->level != RAID_5 || !devices || devices->count == 0)
    return FAIL(kErrBadParameter, "Bad parameters");
  const char *path = info->path;
  if (!WriteInto(RaidAttribute(info->number, "level"), "raid6\n"))
    return FAIL(kErrStep, "Failed to migrate '%s' from raid 5 to raid 6", path);
  for (int i = 0; i < devices->count; i++) {
    // The second parity is complete before the array is reshaped over the other disks.
    if (i == 1 && RAIDRebuildingWait(path, RAID_NORMAL) < 0)
      return FAILED("RAID '%s' rebuilding err. Stop waiting", path);
    if (RAIDAdd(path, devices->items[i]) < 0) return FAILED("Failed to add %s into %s", devices->items[i], path);
  }
  if (devices->count > 1 && RAIDDevCountChange(path, devices->count - 1) < 0)
    return FAILED("Failed to change disk count (%d) of RAID [%s]", devices->count - 1, path);
  return 0;
}
