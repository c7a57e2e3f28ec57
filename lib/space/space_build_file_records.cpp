/*
 * Makes, fills, links, searches and frees the records of build tasks. A record owns its two string
 * lists; they must exist before TEBOSpaceBuildFileObjInit, which empties them and doesn't create
 * them. Records are chained by next, and freeing one frees all behind it.
 */
#include "common/common.h"

#include "space/space_internal.h"

SPACE_BUILD_FILE_OBJ *TEBOSpaceBuildFileObjAlloc() {
  // Zeroed memory leaves next null, so a fresh record is already a valid list of one.
  BuildTasks task(static_cast<SPACE_BUILD_FILE_OBJ *>(calloc(1, sizeof(SPACE_BUILD_FILE_OBJ))));
  if (task) {
    task->buildingDevices = TLIBCSzListAlloc(0);
    task->disks = TLIBCSzListAlloc(0);
    if (task->buildingDevices && task->disks) return task.release();
  }
  LOG(LOG_DEBUG, "Failed to alloc space building object, errno=%m");
  return RECORD(kErrNoMemory);
}

int TEBOSpaceBuildFileObjInit(int sequence, int task, int step, const char *path, int spaceType, int deviceType,
                              SPACE_BUILD_FILE_OBJ *object) {
  if (!path || !object) return FAIL(kErrBadParameter, "Bad parameters");
  object->pid = getpid();
  object->sequence = sequence;
  object->task = task;
  object->step = step;
  object->spaceType = spaceType;
  object->deviceType = deviceType;
  object->raidLevel = object->addsSpare = 0;
  *object->poolPath = '\0';
  CopyText(object->path, sizeof object->path, path);
  TLIBCSzListRemoveAll(object->buildingDevices);
  TLIBCSzListRemoveAll(object->disks);
  return 0;
}

void TEBOSpaceBuildFileObjPush(SPACE_BUILD_FILE_OBJ **list, SPACE_BUILD_FILE_OBJ *object) {
  if (!list || !object) return;
  // A record goes in second place: pushing C onto A, B gives A, C, B. Its own next is overwritten,
  // so it must not head a longer list.
  SPACE_BUILD_FILE_OBJ **place = *list ? &(*list)->next : list;
  object->next = *place;
  *place = object;
}

void TEBOSpaceBuildFileObjFree(SPACE_BUILD_FILE_OBJ *list) {
  while (list) {
    TLIBCSzListFree(list->buildingDevices);
    TLIBCSzListFree(list->disks);
    free(std::exchange(list, list->next));
  }
}

SPACE_BUILD_FILE_OBJ *TEBOSpaceBuildFileSearch(SPACE_BUILD_FILE_OBJ *list, const SPACE_BUILD_FILE_SEARCH *search) {
  if (!search) return nullptr;
  for (; list; list = list->next) {
    // Either criterion is enough, and a null one is skipped. The record returned still belongs to
    // the list.
    if (search->disk && TLIBCSzListFind(list->disks, search->disk) >= 0) return list;
    if (search->path && strcmp(search->path, list->path) == 0) return list;
  }
  return nullptr;
}
