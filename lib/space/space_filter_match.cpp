/*
 * Decides whether a space fits a filter, and finds the first that does in a linked list. The
 * conditions are joined by "and", and a null field asks for nothing, so an empty filter fits all
 * spaces.
 */
#include "common/common.h"

#include <tebosdk/disk.h>

#include "space/space_internal.h"

namespace {

bool HasReference(const SPACE_INFO &space, const char *reference) {
  switch (space.referenceType) {
    case SPACE_REF_POOL:
      return false;
    case SPACE_REF_VOLUME:
    case SPACE_REF_ISCSI:
    case SPACE_REF_SSD_CACHE:
    case SPACE_REF_UNUSED:
      return strcmp(space.reference, reference) == 0;
    default:
      return LOG(LOG_ERR, "bad space type: %d", space.referenceType), false;
  }
}

bool HasDisk(const SPACE_INFO &space, const char *disk) {
  // For device types outside this range the disk is no condition, and the space fits whichever
  // disk is asked for.
  if (space.deviceType < SPACE_DEV_VXR || space.deviceType > SPACE_DEV_RAID_GROUP) return true;
  if (space.deviceType != SPACE_DEV_DISK) {
    const RAID_SEARCH_COND condition = {disk, nullptr, nullptr, 2};
    return RAIDListSearch(space.raids, &condition, nullptr) == 1;
  }
  // Both names lose their partition number before they are compared, so "/dev/sda3" and
  // "/dev/sda5" count as one disk.
  char own[128], wanted[128];
  return DiskPartitionNumRemove(space.path, own, sizeof own) == 0 &&
         DiskPartitionNumRemove(disk, wanted, sizeof wanted) == 0 && strcmp(own, wanted) == 0;
}

}  // namespace

bool HasRaid(const SPACE_INFO &space, const char *path) {
  const RAID_SEARCH_COND condition = {path, nullptr, nullptr, 1};
  return RAIDListSearch(space.raids, &condition, nullptr) == 1;
}

int TEBOSpaceFilterMatch(const SPACE_FILTER *filter, const SPACE_INFO *space) {
  if (!filter || !space) return 0;
  const auto is = [](const char *wanted, const char *value) { return !wanted || strcmp(wanted, value) == 0; };
  // The types are a mask: one shared bit is enough.
  if (filter->referenceTypes && !(space->referenceType & *filter->referenceTypes)) return 0;
  if (filter->raidPath && !HasRaid(*space, filter->raidPath)) return 0;
  if (filter->reference && !HasReference(*space, filter->reference)) return 0;
  if (!is(filter->path, space->path)) return 0;
  // Asks for what lies within the pool. The pool itself has equal paths and is left out.
  if (filter->poolPath && (strcmp(space->path, space->poolPath) == 0 || !is(filter->poolPath, space->poolPath)))
    return 0;
  // A space without a volume group can't meet a condition on the group.
  if (filter->vgUuid && (!space->vg || !is(filter->vgUuid, space->vg->uuid))) return 0;
  if (filter->disk && !HasDisk(*space, filter->disk)) return 0;
  if (filter->action && *filter->action != space->action) return 0;
  return !filter->vgPath || (space->vg && is(filter->vgPath, space->vg->path));
}

// The result points into the caller's list and isn't a copy. When nothing fits, it is set to null
// and 0 is returned.
int TEBOSpaceInfoSearch(SPACE_INFO *list, const SPACE_FILTER *filter, SPACE_INFO **found) {
  if (!filter) return FAIL(kErrBadParameter, "Bad parameters");
  while (list && !TEBOSpaceFilterMatch(filter, list)) list = list->next;
  if (found) *found = list;
  return list != nullptr;
}
