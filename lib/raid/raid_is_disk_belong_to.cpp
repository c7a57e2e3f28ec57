/*
 * Tells whether a disk belongs to a running array by comparing the UUID in its superblock with the
 * array's. A partition below 1 stands for the one that the array's first listed member uses; if
 * that is below 1 too, the disk itself is read.
 */
#include "common/common.h"

#include <tebosdk/disk.h>

#include "raid/raid_internal.h"

int RAIDIsDiskBelongTo(RAID_INFO *info, int partition, const char *disk) {
  if (!info || !disk) return FAIL(kErrBadParameter, "Bad parameters"), 0;
  if (partition < 1 && info->disks) {
    DISK_PATH member;
    if (DiskPathParse(info->disks->path, &member) < 0) return FAILED("Bad disk path [%s]", info->disks->path), 0;
    partition = member.partition;
  }
  // The UUID goes into the caller's record, not into a local copy.
  const int hasUuid = RAIDUUIDGet(info->path, info->uuid, sizeof info->uuid);
  if (hasUuid == 0) RECORD(kErrNotFound);  // it does not run
  if (hasUuid != 1) return FAILED("Failed to get RAID uuid [%s]", info->path), 0;
  char device[128];
  if (partition < 1)
    CopyText(device, sizeof device, disk);
  else if (TEBODiskDevicePartitionPathGet(disk, partition, device, sizeof device) < 0)
    return 0;
  RAID_SB sb;
  return RAIDSBGet(device, &sb) == 1 && strcmp(sb.uuid, info->uuid) == 0;
}
