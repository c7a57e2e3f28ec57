#include "common/common.h"

#include "raid/raid_internal.h"

int RaidLevelCode(int driverLevel) {
  switch (driverLevel) {
    case 0:
      return RAID_0;
    case 1:
      return RAID_1;
    case 5:
      return RAID_5;
    case 6:
      return RAID_6;
    case 10:
      return RAID_10;
    case -1:
      return RAID_LINEAR;
    default:
      return 0;
  }
}

int RAIDParityDiskCount(int level, int disks) {
  switch (level) {
    case RAID_0:
    case RAID_LINEAR:
      return 0;
    case RAID_1:
      return disks - 1;
    case RAID_5:
      return 1;
    case RAID_6:
      return 2;
    case RAID_10:
      return disks / 2;
    default:
      return FAIL(kErrBadParameter, "bad parameters: unknown raid level='%d'", level);
  }
}

int RAIDStatusDecide(const mdu_array_info_t *array, const RAID_DISK *disks, int *status) {
  if (INVALID(!array || !status)) return -1;
  const int level = RaidLevelCode(array->level);
  if (!level) return FAIL(kErrFailure, "unknown raid level: %d", array->level);
  if (!disks || RAIDDiskCount(disks, RAID_DISK_ERROR)) {
    *status = RAID_CRASHED;
    return 0;
  }
  const int missing = array->raid_disks - RAIDDiskCount(disks, RAID_DISK_IN_SYNC);
  if (missing < 1)
    *status = RAID_NORMAL;
  else
    *status = missing > RAIDParityDiskCount(level, array->raid_disks) ? RAID_CRASHED : RAID_DEGRADED;
  return 0;
}

int Raid10Status(int raidDisks, const RAID_DISK *disks) {
  std::vector<bool> inSync(static_cast<size_t>(std::max(raidDisks, 1)));
  for (; disks; disks = disks->next)
    if (disks->status == RAID_DISK_IN_SYNC && disks->slot >= 0 && disks->slot < raidDisks)
      inSync[static_cast<size_t>(disks->slot)] = true;
  const size_t count = inSync.size();
  for (size_t chunk = 0; chunk < count; chunk++)
    if (!inSync[2 * chunk % count] && !inSync[(2 * chunk + 1) % count]) return RAID_CRASHED;
  return std::find(inSync.begin(), inSync.end(), false) == inSync.end() ? RAID_NORMAL : RAID_DEGRADED;
}
