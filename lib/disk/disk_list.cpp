#include "common/common.h"

#include <tebosdk/disk.h>

void DiskInfoFree(DISK_INFO *info) { free(info); }

void DiskInfoEnumFree(DISK_LIST *list) {
  while (list) {
    DISK_LIST *next = list->next;
    DiskInfoFree(list->info);
    free(list);
    list = next;
  }
}

int DiskListPush(DISK_LIST **list, DISK_INFO *info) {
  if (INVALID(!list || !info)) return -1;
  while (*list) list = &(*list)->next;
  *list = static_cast<DISK_LIST *>(calloc(1, sizeof(DISK_LIST)));
  if (!*list) return FAIL(kErrNoMemory, "Failed to allocate, errno=%m");
  (*list)->info = info;
  return 0;
}
