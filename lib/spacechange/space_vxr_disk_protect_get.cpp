/*
 * Tells from the first array how many disks may fail: 2 for RAID 6, 1 for RAID 5 or a real mirror,
 * 0 for a single-disk RAID 1.
 */
#include "common/common.h"

#include "spacechange/spacechange_internal.h"

int TEBOSpaceVXRDiskProtectGet(const SPACE_INFO *space) {
  if (!space) return FAIL(kErrBadParameter, "bad parameters");
  if (!space->raids) return FAIL(kErrBadParameter, "bad parameters: no RAID info of space");
  const RAID_INFO &raid = *space->raids->info;
  switch (raid.level) {
    case RAID_6:
      return 2;
    case RAID_5:
      return 1;
    case RAID_1:
      return raid.raidDisks > 1;
    default:
      return RECORD(kErrNotSupported);
  }
}
