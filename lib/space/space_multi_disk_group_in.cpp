/*
 * Allocates, appends and frees linked lists of disk groups, each node owning its list of disks.
 */
#include "common/common.h"

#include "space/space_internal.h"

SPACE_MULTI_DISKGROUP_IN *TEBOSpaceMultiDiskGroupInAlloc() {
  Heap<SPACE_MULTI_DISKGROUP_IN> group(
      static_cast<SPACE_MULTI_DISKGROUP_IN *>(calloc(1, sizeof(SPACE_MULTI_DISKGROUP_IN))));
  // If the disk list can't be allocated, the group is released too.
  return group && (group->disks = TLIBCSzListAlloc(0)) ? group.release() : RECORD(kErrNoMemory);
}

SPACE_MULTI_DISKGROUP_IN *TEBOSpaceMultiDiskGroupInPush(SPACE_MULTI_DISKGROUP_IN *group,
                                                        SPACE_MULTI_DISKGROUP_IN *list) {
  if (!group) return RECORD(kErrBadParameter);
  // Starting at the parameter's own address makes an empty list return group as its head.
  SPACE_MULTI_DISKGROUP_IN **end = &list;
  while (*end) end = &(*end)->next;
  *end = group;
  return list;
}

void TEBOSpaceMultiDiskGroupInFree(SPACE_MULTI_DISKGROUP_IN *list, void (*freeTarget)(void *)) {
  while (list) {
    // Without freeTarget the targets remain the caller's to free.
    if (freeTarget) freeTarget(list->target);
    TLIBCSzListFree(list->disks);
    free(std::exchange(list, list->next));
  }
}
