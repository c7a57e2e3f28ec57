#include "common/common.h"

#include "space/space_internal.h"

SPACE_INFO *TEBOSpaceInfoAlloc() {
  auto *space = static_cast<SPACE_INFO *>(calloc(1, sizeof(SPACE_INFO)));
  if (!space) {
    LOG(LOG_DEBUG, "Failed to alloc space, errno = %m");
    RECORD(kErrNoMemory);
  }
  return space;
}

void TEBOSpaceInfoFree(SPACE_INFO *list) {
  while (list) {
    LVMVgInfoFree(list->vg);
    RAIDListFree(list->raids);
    free(std::exchange(list, list->next));
  }
}

int TEBOSpaceInfoPush(SPACE_INFO **list, SPACE_INFO *space) {
  if (!list || !space) return FAIL(kErrBadParameter, "Bad parameters");
  while (*list) list = &(*list)->next;
  *list = space;
  return 0;
}

SPACE_INFO *TEBOSpaceSplitFromList(SPACE_INFO **list, SPACE_INFO *space) {
  if (!list || !space) return FAIL(kErrBadParameter, "bad parameters");
  while (*list && *list != space) list = &(*list)->next;
  if (!*list) return nullptr;
  *list = std::exchange(space->next, nullptr);
  return space;
}

int TEBOSpaceIsCrashed(const SPACE_INFO *space) {
  constexpr int kCrashed = SPACE_STATUS_CRASHED | SPACE_STATUS_VG_CRASHED | SPACE_STATUS_TASK_LOCKED;
  return !space || (space->status > 0 && space->status & kCrashed);
}

int TEBOSpaceIsDegrade(const SPACE_INFO *space) { return space && space->status == SPACE_STATUS_DEGRADED; }

int TEBOSpaceIsNormal(const SPACE_INFO *space) { return space && space->status == 0; }

int TEBOSpaceIsActing(const SPACE_INFO *space, int *task) {
  if (!space || space->action != SPACE_ACTION_BUILDING) return 0;
  if (task) *task = space->task;
  return 1;
}

int TEBOSpaceIsCrossEBox(PTLIBSZLIST disks) {
  SPACE_DISK_CONTAINER places;
  if (TEBOSpaceDiskListContainerType(disks, &places) < 0) return FAILED("Failed to get disk container type"), 0;
  return places.container == SPACE_CONTAINER_MIXED;
}
