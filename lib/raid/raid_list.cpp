/*
 * Keeps arrays in a linked list whose nodes own their records, so that RAIDListFree releases both.
 * RAIDListSearch hands out the first record that Matches accepts; it still belongs to the list and
 * must not be freed by the caller.
 */
#include "common/common.h"

#include <tebosdk/disk.h>

#include "raid/raid_internal.h"

int RAIDListPush(RAID_LIST **list, RAID_INFO *info) {
  if (INVALID(!list || !info)) return -1;
  auto *node = static_cast<RAID_LIST *>(calloc(1, sizeof(RAID_LIST)));
  if (!node) return RECORD(kErrNoMemory);
  node->info = info;
  // A new node goes second, so the head stays the same once there is one: pushing A, B and C gives
  // A, C, B.
  RAID_LIST **place = *list ? &(*list)->next : list;
  node->next = *place;
  *place = node;
  return 0;
}

int RAIDListCount(const RAID_LIST *list) {
  if (INVALID(!list)) return -1;
  int count = 0;
  for (; list; list = list->next) count += list->info != nullptr;
  return count;
}

void RAIDListFree(RAID_LIST *list) {
  // A shared list only loses a reference here. A new node has 0, which like 1 means that this is
  // the last holder.
  if (list && list->references > 1) {
    list->references--;
    return;
  }
  while (list) {
    RAIDInfoFree(list->info);
    free(std::exchange(list, list->next));
  }
}

// 1 found, 0 not.
static int Matches(const RAID_INFO &info, const RAID_SEARCH_COND &condition) {
  bool matches = false;
  if (condition.key && condition.mode == 1) {
    // A different path rules the record out at once, while a disk that differs leaves the later
    // conditions to decide.
    if (strcmp(info.path, condition.key) != 0) return 0;
    matches = true;
  } else if (condition.key && condition.mode == 2) {
    matches = RAIDDiskListSearch(info.disks, condition.key, nullptr) == 1;
  }
  if (condition.partition && info.disks) {
    DISK_PATH path;
    if (DiskPathParse(info.disks->path, &path) < 0) return FAILED("Failed to parse disk path: %s", info.disks->path), 0;
    matches = matches || path.partition == *condition.partition;
  }
  if (condition.rebuilding) {
    const bool hasRedundancy = info.level & (RAID_1 | RAID_5 | RAID_6);
    // Asked for 0, an idle array of whatever level matches; otherwise a busy one matches only at
    // RAID 1, 5 or 6.
    if (*condition.rebuilding == 0 ? info.rebuild.state == 0 : info.rebuild.state != 0 && hasRedundancy) return 1;
  }
  return matches;
}

int RAIDListSearch(const RAID_LIST *list, const RAID_SEARCH_COND *condition, RAID_INFO **found) {
  if (INVALID(!condition)) return -1;
  for (; list; list = list->next) {
    if (!list->info) {
      LOG(LOG_ERR, "RAID_INFO is NULL");
    } else if (Matches(*list->info, *condition)) {
      if (found) *found = list->info;
      return 1;
    }
  }
  return 0;
}
