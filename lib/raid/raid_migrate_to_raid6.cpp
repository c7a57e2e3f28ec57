#include "common/common.h"

#include "common/spaces/bad_stripes.h"
#include "raid/raid_internal.h"

// The second parity is complete before the array is reshaped over the other disks.
static int Spread(const char *path, int count) {
  if (count == 0) return 0;
  if (RAIDRebuildingWait(path, RAID_NORMAL) < 0) return FAILED("RAID '%s' rebuilding err. Stop waiting", path);
  if (RAIDDevCountChange(path, count) == 0) return 0;
  return FAILED("Failed to change disk count (%d) of RAID [%s]", count, path);
}

// As a try leaves it that was cut off before the array got its new level.
static bool IsSpare(const RAID_INFO &raid, const char *device) {
  const RAID_DISK *member = raid.disks;
  while (member && strcmp(member->path, device) != 0) member = member->next;
  return member && member->status == RAID_DISK_SPARE;
}

int RAIDMigrate2RAID6(const RAID_INFO *info, PTLIBSZLIST devices) {
  const AsRoot root;
  if (!info || info->level != RAID_5 || !devices || devices->count == 0)
    return FAIL(kErrBadParameter, "Bad parameters");
  const char *path = info->path;
  if (devices->count > 1 && RefuseLostStripes(*info) < 0) return -1;  // it would be reshaped in the end
  const RaidInfo now = ReadRaid(path);
  if (!now || RAIDSBCleanFormer(path) < 0) return -1;
  // As spares they change nothing yet: one that the array can't take leaves it as it is.
  int added = 0;
  while (added < devices->count && (IsSpare(*now, devices->items[added]) || RAIDAdd(path, devices->items[added]) == 0))
    added++;
  if (added < devices->count)
    FAILED("Failed to add %s into %s", devices->items[added], path);
  else if (!WriteInto(RaidAttribute(info->number, "level"), "raid6\n"))
    FAIL(kErrStep, "Failed to migrate '%s' from raid 5 to raid 6", path);
  else
    return Spread(path, devices->count - 1);
  const KeepRecord keep;
  while (added > 0) RAIDRemoveDisk(path, devices->items[--added], 0);
  return -1;
}
