#include "common/common.h"

#include <tebosdk/disk.h>
#include <tebosdk/ebox.h>

using Units = Owned<EBOX_INFO, TEBOEBoxInfoEnumFree>;

// The unit that holds a disk, and the disk's place in it from 0.
static const EBOX_INFO *FindUnitOf(const EBOX_INFO *units, const char *path, int *place) {
  for (const EBOX_INFO *unit = units; unit; unit = unit->next)
    if ((*place = TLIBCSzListFind(unit->disks, path)) >= 0) return unit;
  return nullptr;
}

int TEBOEBoxUnitUniqueGetByDevPath(const char *path, char *label, int size) {
  if (INVALID(!path || !label || size < 1) || !SupportEBox()) return -1;
  Units units;
  if (TEBOEBoxInfoEnum(Out(units)) < 0) return -1;
  int place;
  const EBOX_INFO *unit = FindUnitOf(units.get(), path, &place);
  if (!unit) return RECORD(kErrNotFound);
  std::string text = Format("%s-%u", unit->handle->operations.UniqueGet(unit->handle), unit->sequence).substr(0, 31);
  if (text.starts_with("Tebomark-")) text.erase(0, strlen("Tebomark-"));
  return CopyText(label, static_cast<size_t>(size), text) ? place : RECORD(kErrFailure);
}

int TEBOEBoxUnitUniqueGetByDiskIndex(int index, char *label, int size) {
  char path[128];
  if (TEBODiskDevicePathGetByIndex(index, path, sizeof path) < 0)
    return FAILED("unable to get disk info diskID:%d", index);
  return TEBOEBoxUnitUniqueGetByDevPath(path, label, size);
}

int TEBOEBoxIndexGetByDiskIndex(EBOX_INFO *list, int index, int *slot, char *name, int size) {
  Units own;
  if (!list) {
    const int count = TEBOEBoxInfoEnum(Out(own));
    if (count < 1) return count;
  }
  char path[128];
  if (TEBODiskDevicePathGetByIndex(index, path, sizeof path) < 0)
    return FAILED("unable to get disk info diskID:%d", index);
  int place;
  const EBOX_INFO *unit = FindUnitOf(list ? list : own.get(), path, &place);
  if (!unit) return 0;
  if (slot) *slot = place + 1;
  if (name && !CopyText(name, static_cast<size_t>(std::max(size, 0)), unit->handle->operations.UniqueGet(unit->handle)))
    return RECORD(kErrTooSmall);
  return static_cast<int>(unit->sequence);
}
