/*
 * Translates the driver's level numbers into the library's codes and decides whether an array is
 * normal, degraded or crashed. RAIDStatusDecide weighs the missing members against the redundancy
 * of the level. RaidStatusByCopies goes further: it heeds the mark of a broken array, looks at the
 * single slots of a RAID 10 and takes in the driver's own count of missing members, which can make
 * the result worse but not better.
 */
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
      // Half the disks is the most that a RAID 10 can lose, and just if no pair loses both;
      // Raid10Status looks at the pairs for that reason.
      return disks / 2;
    default:
      return FAIL(kErrBadParameter, "bad parameters: unknown raid level='%d'", level);
  }
}

int RAIDStatusDecide(const mdu_array_info_t *array, const RAID_DISK *disks, int *status) {
  if (INVALID(!array || !status)) return -1;
  const int level = RaidLevelCode(array->level);
  if (!level) return FAIL(kErrFailure, "unknown raid level: %d", array->level);
  // A member in error, or an empty list, means crashed however many others are in sync.
  if (!disks || RAIDDiskCount(disks, RAID_DISK_ERROR)) {
    *status = RAID_CRASHED;
    return 0;
  }
  // A RAID 5 of 4 disks with 3 in sync misses 1, which its parity covers: degraded. With 2 in sync
  // it misses 2: crashed.
  int missing = array->raid_disks;
  for (; disks; disks = disks->next)  // a journal is in sync, too, but holds no slot
    missing -= disks->status == RAID_DISK_IN_SYNC && disks->slot >= 0;
  if (missing < 1)
    *status = RAID_NORMAL;
  else
    *status = missing > RAIDParityDiskCount(level, array->raid_disks) ? RAID_CRASHED : RAID_DEGRADED;
  return 0;
}

// Whether the copies of a RAID 10 array, two of each chunk on neighbouring slots, are still complete.
static int Raid10Status(int raidDisks, const RAID_DISK *disks) {
  // At least one element, so that the remainders below don't divide by zero.
  std::vector<bool> inSync(static_cast<size_t>(std::max(raidDisks, 1)));
  for (; disks; disks = disks->next)
    if (disks->status == RAID_DISK_IN_SYNC && disks->slot >= 0 && disks->slot < raidDisks)
      inSync[static_cast<size_t>(disks->slot)] = true;
  const size_t count = inSync.size();
  // With 4 slots the pairs are 0 and 1, then 2 and 3. With 5 they run over the end, as 4 and 0 for
  // chunk 2, and repeat after 5 chunks.
  for (size_t chunk = 0; chunk < count; chunk++)
    if (!inSync[2 * chunk % count] && !inSync[(2 * chunk + 1) % count]) return RAID_CRASHED;
  return std::find(inSync.begin(), inSync.end(), false) == inSync.end() ? RAID_NORMAL : RAID_DEGRADED;
}

int RaidStatusByCopies(const mdu_array_info_t &array, const RAID_DISK *disks, int *status) {
  *status = RAID_CRASHED;
  if (IsRaidBroken(array.md_minor)) return 0;
  // Without redundancy there is no such attribute.
  const std::string text = ReadFirstLine(RaidAttribute(array.md_minor, "degraded")).value_or("");
  // An attribute that is absent or no number counts as nothing missing.
  const int missing = ParseNumber(text).value_or(0), level = RaidLevelCode(array.level);
  if (array.level == 10)
    *status = Raid10Status(array.raid_disks, disks);
  else if (!level)  // another system's
    *status = RAID_NORMAL;
  else if (RAIDStatusDecide(&array, disks, status) < 0)
    return -1;
  if (level && array.level != 10 && missing > RAIDParityDiskCount(level, array.raid_disks)) *status = RAID_CRASHED;
  if (missing > 0 && *status == RAID_NORMAL) *status = RAID_DEGRADED;
  return 0;
}
