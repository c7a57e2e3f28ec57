#include "common/common.h"

#include <tebosdk/disk.h>
#include <tebosdk/diskpower.h>
#include <tebosdk/ebox.h>

namespace {

// The unit's disks that the kernel has.
std::vector<const char *> PresentDisks(const EBOX_INFO &unit) {
  std::vector<const char *> disks;
  for (int i = 0; i < unit.disks->count; i++)
    if (access(Format("/sys/block/%s", BaseName(unit.disks->items[i])).c_str(), F_OK) == 0)
      disks.push_back(unit.disks->items[i]);
  return disks;
}

// Calls an operation for each disk of all units until it gives something else than 0.
template <class Operation>
int ForEachUnitDisk(Operation operation, Place caller = Here()) {
  Owned<EBOX_INFO, TEBOEBoxInfoEnumFree> units;
  if (TEBOEBoxInfoEnum(Out(units)) < 0) return FAIL_AT(caller, kErrNotFound, "Failed to enum ebox");
  for (const EBOX_INFO *unit = units.get(); unit; unit = unit->next)
    for (const char *disk : PresentDisks(*unit))
      if (DiskIsExist(disk))
        if (const int result = operation(disk)) return result;
  return 0;
}

}  // namespace

int TEBOEBoxDiskSetStandby(const EBOX_INFO *unit) {
  const AsRoot root;
  if (!unit) return 0;
  const auto disks = PresentDisks(*unit);
  int result = 0;
  for (const char *disk : disks)
    if (TEBOIDiskFlushBuffer(disk) != 0) result = -1;
  sync();
  if (!disks.empty()) Pause(10'000'000);  // until they have written what they were given
  for (const char *disk : disks)
    if (TEBOIDiskSetDiskStandby(disk) != 0) result = -1;
  return result;
}

int TEBOEBoxDeepSleep(const EBOX_INFO *unit) {
  const AsRoot root;
  if (INVALID(!unit)) return -1;
  const auto disks = PresentDisks(*unit);
  if (disks.empty()) return RECORD(kErrNotFound);
  const std::string path = Format("/sys/block/%s/device/tebo_deep_sleep_ctrl", BaseName(disks.front()));
  return WriteInto(path, "1") ? 0 : FAIL(kErrWrite, "Failed to write %s, errno=%m", path.c_str());
}

int TEBOEBoxDiskWriteCacheGet() {
  const AsRoot root;
  return ForEachUnitDisk([](const char *disk) { return TEBODiskWriteCacheGet(disk) == 1 ? 0 : -1; });
}

int TEBOEBoxDiskWriteCacheSet(int on) {
  const AsRoot root;
  int result = 0;
  const int listed = ForEachUnitDisk([&](const char *disk) {
    if (TEBODiskWriteCacheSet(disk, on) != 0) result = -1;
    return 0;
  });
  return listed < 0 ? listed : result;
}
