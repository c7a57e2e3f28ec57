#include "common/common.h"

#include <tebosdk/disk.h>

#include "space/space_internal.h"

static int PushDisk(const char *member, PTLIBSZLIST *disks) {
  char disk[32];
  if (DiskPartitionNumRemove(member, disk, sizeof disk) < 0) return -1;
  return TLIBCSzListFind(*disks, disk) >= 0 ? 0 : std::min(TLIBCSzListPush(disks, disk), 0);
}

int TEBOSpaceDiskEnum(const SPACE_INFO *space, PTLIBSZLIST *disks) {
  if (!space || !disks || !*disks) return FAIL(kErrBadParameter, "Bad parameters");
  if (space->deviceType == SPACE_DEV_DISK && PushDisk(space->path, disks) < 0) return -1;
  const RAID_LIST *raids = space->deviceType == SPACE_DEV_DISK ? nullptr : space->raids;
  for (; raids; raids = raids->next)
    for (const RAID_DISK *member = raids->info->disks; member; member = member->next)
      if (PushDisk(member->path, disks) < 0) return -1;
  TLIBCSzListSortItems(*disks, 1);
  return (*disks)->count;
}

int TEBOSpaceDiskListContainerType(PTLIBSZLIST disks, SPACE_DISK_CONTAINER *places) {
  if (!disks || !places) {
    LOG(LOG_DEBUG, "Bad parameters");
    return RECORD(kErrBadParameter);
  }
  *places = {};
  int unit = 0;
  bool isSpanning = false;
  for (int i = 0; i < disks->count; i++) {
    DISK_PATH path;
    if (DiskPathParse(disks->items[i], &path) < 0) {
      LOG(LOG_DEBUG, "Bad disk path: %s", disks->items[i]);
    } else if (path.container == DISK_CONTAINER_INTERNAL) {
      places->internalDisks++;
    } else if (path.container == DISK_CONTAINER_EUNIT) {
      isSpanning |= places->unitDisks++ > 0 && path.unit != unit;
      unit = path.unit;
    }
  }
  if (!places->internalDisks && !places->unitDisks) {
    LOG(LOG_DEBUG, "Impossible!! internal/ebox disk Count are both 0");
    return RECORD(kErrNoDisk);
  }
  if (!places->unitDisks)
    places->container = SPACE_CONTAINER_INTERNAL;
  else
    places->container = places->internalDisks || isSpanning ? SPACE_CONTAINER_MIXED : SPACE_CONTAINER_EUNIT;
  return 0;
}

int TEBOSpaceDiskListSplitByLoc(PTLIBSZLIST disks, PTLIBSZLIST *internalDisks, PTLIBSZLIST *unitDisks) {
  if (!disks || !internalDisks || !*internalDisks || !unitDisks || !*unitDisks)
    return FAIL(kErrBadParameter, "bad parameters");
  for (int i = 0; i < disks->count; i++) {
    const char *disk = disks->items[i];
    DISK_PATH path;
    if (DiskPathParse(disk, &path) < 0) return FAILED("Bad disks path: %s", disk);
    if (path.container != DISK_CONTAINER_INTERNAL && path.container != DISK_CONTAINER_EUNIT)
      LOG(LOG_ERR, "Bad disks container: %s", disk);
    else if (TLIBCSzListPush(path.container == DISK_CONTAINER_EUNIT ? unitDisks : internalDisks, disk) < 0)
      return -1;
  }
  return 0;
}
