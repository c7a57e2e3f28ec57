/*
 * Keeps mount records in singly linked lists that own their records through the next pointer. A
 * new record goes to the head of a list, and sorting relies on that: it relinks the same records
 * from the last to the first and allocates no new ones.
 */
#include "common/common.h"

#include <tebosdk/volume.h>

MOUNT_VOL_INFO *TEBOMountVolInfoAlloc() {
  auto *record = static_cast<MOUNT_VOL_INFO *>(calloc(1, sizeof(MOUNT_VOL_INFO)));
  if (!record) RECORD(kErrNoMemory);
  return record;
}

MOUNT_VOL_INFO *TEBOMountVolInfoInsert(MOUNT_VOL_INFO *list, MOUNT_VOL_INFO *record) {
  if (!record) return list;
  record->next = list;
  return record;
}

// Takes each next pointer before its record is freed; an empty list is fine.
void TEBOMountVolInfoFree(MOUNT_VOL_INFO *list) {
  while (list) free(std::exchange(list, list->next));
}

int TEBOMountVolInfoCount(const MOUNT_VOL_INFO *list, const int *type) {
  int count = 0;
  for (; list; list = list->next) count += !type || list->type == *type;
  return count;
}

int TEBOMountVolInfoSearch(MOUNT_VOL_INFO *list, const MOUNT_VOL_FILTER *filter, MOUNT_VOL_INFO **found) {
  // Without a filter the first record matches, and a field left NULL sets no condition.
  const MOUNT_VOL_FILTER wanted = filter ? *filter : MOUNT_VOL_FILTER{};
  for (; list; list = list->next) {
    if (wanted.writable && *wanted.writable != (list->writable != 0)) continue;
    // The types are a mask here, so one shared bit is enough, while the count above compares the
    // type exactly.
    if (wanted.types && !(*wanted.types & list->type)) continue;
    if (wanted.path && strcmp(wanted.path, list->path) != 0) continue;
    if (found) *found = list;
    return 1;
  }
  return 0;
}

MOUNT_VOL_INFO *TEBOMountVolInfoSort(MOUNT_VOL_INFO *list) {
  std::vector<MOUNT_VOL_INFO *> records;
  for (; list; list = list->next) records.push_back(list);
  // Records with the same number keep their order.
  std::stable_sort(records.begin(), records.end(), [](const auto *a, const auto *b) { return a->number < b->number; });
  MOUNT_VOL_INFO *sorted = nullptr;
  for (auto record = records.rbegin(); record != records.rend(); ++record)
    sorted = TEBOMountVolInfoInsert(sorted, *record);
  return sorted;
}
