/*
 * Keeps a linked list of partition layouts, each with a partition number and a list of disks, and
 * can flatten it into device paths. A node owns its disk list from allocation on, and
 * TEBOSpacePartitionListFree releases both.
 */
#include "common/common.h"

#include <tebosdk/disk.h>

#include "space/space_internal.h"

SPACE_PARTITION_LIST *TEBOSpacePartitionListAlloc() {
  PartitionList node(static_cast<SPACE_PARTITION_LIST *>(calloc(1, sizeof(SPACE_PARTITION_LIST))));
  if (!node) return FAIL(kErrNoMemory, "failed to allocate for partition list, err='%m'");
  node->disks = TLIBCSzListAlloc(0);
  return node->disks ? node.release() : nullptr;
}

// Takes over the node on success; after a failure it still belongs to the caller.
int TEBOSpacePartitionListPush(SPACE_PARTITION_LIST **list, SPACE_PARTITION_LIST *node) {
  if (!list || !node) return FAIL(kErrBadParameter, "Bad parameters");
  while (*list) list = &(*list)->next;
  *list = node;
  return 0;
}

void TEBOSpacePartitionListFree(SPACE_PARTITION_LIST *list) {
  while (list) {
    TLIBCSzListFree(list->disks);
    free(std::exchange(list, list->next));
  }
}

int TEBOSpacePartitionLayoutCount(const SPACE_PARTITION_LIST *list) {
  int count = 0;
  for (; list; list = list->next) count++;
  return count;
}

int TEBOSpacePartitionDump2List(const SPACE_PARTITION_LIST *list, PTLIBSZLIST *paths) {
  if (!list || !paths || !*paths) return FAIL(kErrBadParameter, "Bad parameters");
  for (; list; list = list->next)
    for (int i = 0; i < list->disks->count; i++) {
      char path[128];
      const char *disk = list->disks->items[i];
      // A negative number stands for the whole disk, whose path is copied unchanged; it fails if
      // it doesn't fit into path.
      const int named = list->number < 0 ? (CopyText(path, sizeof path, disk) ? 0 : -1)
                                         : TEBODiskDevicePartitionPathGet(disk, list->number, path, sizeof path);
      if (named < 0) return FAILED("Failed to get partition %d of '%s'", list->number, disk);
      // Paths pushed before a failure stay in the caller's list.
      if (TLIBCSzListPush(paths, path) < 0) return -1;
    }
  return 0;
}
