/*
 * Allocates, links and frees the plain C records that describe array actions and the targets of
 * disk groups. Both kinds start zeroed, and an action owns its device list, which is freed with
 * it.
 */
#include "common/common.h"

#include "spacechange/spacechange_internal.h"

SPACE_RAID_ACTION *TEBOSpaceRAIDActionAlloc() {
  Heap<SPACE_RAID_ACTION> action(static_cast<SPACE_RAID_ACTION *>(calloc(1, sizeof(SPACE_RAID_ACTION))));
  if (!action) return FAIL(kErrNoMemory, "Failed to alloc space building object, errno=%m");
  action->devices = TLIBCSzListAlloc(0);
  if (!action->devices) return FAILED("Failed to alloc space building device, errno=0x%X", TLIBCErrGet());
  return action.release();
}

void TEBOSpaceRAIDActionPush(SPACE_RAID_ACTION **list, SPACE_RAID_ACTION *action) {
  if (!list || !action) return;
  // A new action goes right behind the head, so the head stays the same: pushing C to A, B gives
  // A, C, B.
  SPACE_RAID_ACTION **place = *list ? &(*list)->next : list;
  action->next = *place;
  *place = action;
}

void TEBOSpaceRAIDActionFree(SPACE_RAID_ACTION *list) {
  while (list) {
    TLIBCSzListFree(list->devices);
    // The successor is read before the record that holds it is freed.
    free(std::exchange(list, list->next));
  }
}

SPACE_MULTI_RAID_ADDDISK_IN *TEBOSpaceMultiRAIDAddDiskInAlloc(const char *mdPath, int isNew) {
  // Only a new array may come without a path. Its path is not copied even if given, so mdPath
  // stays empty.
  if (!mdPath && !isNew) return RECORD(kErrBadParameter);
  Heap<SPACE_MULTI_RAID_ADDDISK_IN> target(
      static_cast<SPACE_MULTI_RAID_ADDDISK_IN *>(calloc(1, sizeof(SPACE_MULTI_RAID_ADDDISK_IN))));
  if (!target) return RECORD(kErrNoMemory);
  target->isNew = isNew;
  if (!isNew && !CopyText(target->mdPath, sizeof target->mdPath, mdPath)) return RECORD(kErrNameTooLong);
  return target.release();
}

void TEBOSpaceMultiRAIDAddDiskInFree(SPACE_MULTI_RAID_ADDDISK_IN *target) { free(target); }
