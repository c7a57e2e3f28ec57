/*
 * Finds the UUID of an array by reading the superblocks of its members until one has it. The
 * result is 1 with a UUID, 0 if there is no such array and negative on failure.
 */
#include "common/common.h"

#include "raid/raid_internal.h"

int RAIDUUIDGet(const char *mdPath, char *uuid, size_t size) {
  if (INVALID(!mdPath || !uuid || size == 0)) return -1;
  RaidInfo info;
  const int result = RAIDInfoGet(mdPath, Out(info));
  if (result < 0) return FAILED("Failed to get RAID info [%s], ret = %d", mdPath, result);
  if (result == 0) return 0;
  if (!info->disks) return RECORD(kErrNoDisk);
  // A faulty member may be the first one and no longer answer.
  for (const bool inSync : {true, false}) {
    for (const RAID_DISK *disk = info->disks; disk; disk = disk->next) {
      RAID_SB sb;
      // Of the two passes the first takes the members in sync and the second the rest, so none is
      // asked twice.
      if ((disk->status == RAID_DISK_IN_SYNC) != inSync) continue;
      const int found = RAIDSBGet(disk->path, &sb);
      if (found == 1) return CopyText(uuid, size, sb.uuid) ? 1 : RECORD(kErrFailure);
      LOG(LOG_ERR, "Disk [%s] in RAID [%s] has no RAID superblock, ret=%d", disk->path, mdPath, found);
    }
  }
  return RECORD(kErrNoDisk);
}
