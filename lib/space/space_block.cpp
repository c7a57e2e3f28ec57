#include "common/common.h"

#include "common/spaces/disk_users.h"
#include "space/space_internal.h"

namespace {

bool HasFailed(const SPACE_INFO &space, const char *disk) {
  for (const RAID_LIST &node : Each(space.raids)) {
    RAID_DISK *member = nullptr;
    if (RAIDDiskListSearch(node.info->disks, disk, &member) == 1 &&
        member->status & (RAID_DISK_IN_SYNC | RAID_DISK_REBUILDING | RAID_DISK_SPARE))
      return false;
  }
  return space.deviceType != SPACE_DEV_DISK;
}

void AddUuid(const RAID_INFO &raid, StringList &uuids) {
  char uuid[sizeof raid.uuid];
  CopyText(uuid, sizeof uuid, raid.uuid);
  if (*uuid || RAIDUUIDGet(raid.path, uuid, sizeof uuid) == 1) uuids.Push(uuid);
}

// Whether a disk that was in a space is in another one by now. Without a UUID, any array that it has is another's.
bool HasOtherSpace(const char *disk, const StringList &uuids, TEBO_BLOCK *block) {
  const KeepRecord keep;
  if (uuids.size() == 0) return HasDataRaid(disk).value_or(true);
  return TEBOSpaceDiskBlockGet(disk, block) == 1 && !TEBOSpaceBlockIsValid(block, uuids.get);
}

}  // namespace

// A disk may still carry the block of the space that it was taken from: one that names the array is preferred.
int TEBOSpaceRAIDBlockGet(const RAID_INFO *raid, TEBO_BLOCK *block) {
  if (!raid || !block) return FAIL(kErrBadParameter, "Bad parameters");
  StringList uuids;
  AddUuid(*raid, uuids);
  bool isUnreadable = false;
  const RAID_DISK *other = nullptr;
  for (const RAID_DISK *member = raid->disks; member; member = member->next) {
    const int found = TEBOSpaceDiskBlockGet(member->path, block);
    if (found < 0) LOG(LOG_ERR, "Failed to get TEBO-block of '%s'", member->path);
    isUnreadable |= found < 0;
    if (found != 1) continue;
    if (uuids.size() == 0 || TEBOSpaceBlockIsValid(block, uuids.get)) return 1;
    if (!other) other = member;
  }
  if (other) return TEBOSpaceDiskBlockGet(other->path, block);
  TEBOSpaceBlockClean(block);
  return isUnreadable ? -1 : 0;
}

int TEBOSpaceBlockGet(const SPACE_INFO *space, TEBO_BLOCK *block) {
  if (!space || !block) return FAIL(kErrBadParameter, "Bad parameters");
  if (space->deviceType == SPACE_DEV_DISK) return TEBOSpaceDiskBlockGet(space->path, block);
  int result = 0;
  for (const RAID_LIST *node = space->raids; node; node = node->next) {
    const int found = TEBOSpaceRAIDBlockGet(node->info, block);
    if (found == 1) return 1;
    if (found < 0) result = FAILED("failed to get RAID block of [%s]", node->info->path);
  }
  return result;
}

int TEBOSpaceBlockSet(const SPACE_INFO *space, const TEBO_BLOCK *block) {
  if (!space || !block) return FAIL(kErrBadParameter, "Bad parameters");
  StringList disks, failed;
  if (!disks || !failed || TEBOSpaceDiskEnum(space, &disks.get) < 1)
    return FAILED("Failed to enum disks of space '%s'", space->path);
  // A disk that has left its array is written if that still works.
  for (int i = disks.size() - 1; i >= 0; i--)
    if (HasFailed(*space, disks[i]) && failed.Push(disks[i])) TLIBCSzListRemove(disks.get, i);
  if (failed.size() > 0) {
    const KeepRecord keep;
    TEBOSpaceDiskBlockSet(failed.get, block);
  }
  if (disks.size() > 0 && TEBOSpaceDiskBlockSet(disks.get, block) == 0) return 0;
  return FAILED("Failed to set disk block of space '%s'", space->path);
}

int TEBOSpaceBlockRemove(const SPACE_INFO *space) {
  if (!space) return FAIL(kErrBadParameter, "Bad parameters");
  StringList disks, uuids;
  const Block block(TEBOSpaceBlockAlloc());
  if (!block || !disks || TEBOSpaceDiskEnum(space, &disks.get) < 0)
    return FAILED("Failed to enum disks of space '%s'", space->path);
  for (const RAID_LIST &node : Each(space->raids)) AddUuid(*node.info, uuids);
  for (int i = disks.size() - 1; i >= 0; i--)
    if (HasOtherSpace(disks[i], uuids, block.get())) TLIBCSzListRemove(disks.get, i);
  if (TEBOSpaceDiskBlockRemove(disks.get) == 0) return 0;
  return FAILED("Failed to remove tebo-block of space '%s'", space->path);
}
