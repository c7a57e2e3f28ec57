/*
 * Allocates, copies, frees and searches the records of arrays and their members. New records are
 * zeroed, and a RAID_INFO owns its member list, so RAIDInfoFree releases both.
 */
#include "common/common.h"

#include "raid/raid_internal.h"

RAID_INFO *RAIDInfoAlloc() {
  auto *info = static_cast<RAID_INFO *>(calloc(1, sizeof(RAID_INFO)));
  if (!info) RECORD(kErrNoMemory);
  return info;
}

void RAIDInfoFree(RAID_INFO *info) {
  if (!info) return;
  RAIDDiskListFree(info->disks);
  free(info);
}

RAID_INFO *RAIDInfoDup(const RAID_INFO *info) {
  if (!info) return nullptr;
  RaidInfo copy(RAIDInfoAlloc());
  if (!copy) return nullptr;
  *copy = *info;
  // The assignment has copied the pointer to the source's list. Were it kept, an early return
  // below would free members that belong to the source.
  copy->disks = nullptr;
  for (const RAID_DISK *disk = info->disks; disk; disk = disk->next) {
    RAID_DISK *member = RAIDDiskListAlloc();
    if (!member) return nullptr;
    *member = *disk;
    // Each member goes to the head, so the copy has them in reverse: a, b, c becomes c, b, a.
    RAIDDiskListPush(&copy->disks, member);
  }
  return copy.release();
}

RAID_DISK *RAIDDiskListAlloc() {
  auto *disk = static_cast<RAID_DISK *>(calloc(1, sizeof(RAID_DISK)));
  if (!disk) RECORD(kErrNoMemory);
  return disk;
}

void RAIDDiskListFree(RAID_DISK *list) {
  while (list) free(std::exchange(list, list->next));
}

void RAIDDiskListPush(RAID_DISK **list, RAID_DISK *disk) {
  if (!list || !disk) return static_cast<void>(RECORD(kErrNoMemory));
  disk->next = *list;
  *list = disk;
}

int RAIDDiskListSearch(RAID_DISK *list, const char *path, RAID_DISK **found) {
  if (INVALID(!path)) return -1;
  const auto disk = [](std::string_view partition) {
    // Cutting at the first digit makes partitions of one disk compare equal: "/dev/sda3" and
    // "/dev/sda5" both give "/dev/sda".
    return partition.substr(0, partition.find_first_of("0123456789"));
  };
  for (; list; list = list->next) {
    if (disk(list->path) != disk(path)) continue;
    if (found) *found = list;
    return 1;
  }
  return 0;
}

int RAIDDiskCount(const RAID_DISK *list, int statusMask) {
  // An empty list counts 0 as well, but also records an error.
  if (!list) return RECORD(kErrBadParameter), 0;
  int count = 0;
  for (; list; list = list->next) count += (list->status & statusMask) != 0;
  return count;
}
