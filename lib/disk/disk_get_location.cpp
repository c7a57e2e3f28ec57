#include "common/common.h"

#include <tebosdk/disk.h>

#include "disk/disk_internal.h"

int DiskGetLocation(const DISK_PATH *path, const char *name, int *container, int *slot) {
  if (!path || !name || !container || !slot) return FAIL(kErrBadParameter, "bad paramters");
  if (path->container != DISK_CONTAINER_EUNIT) {
    *container = path->unit;
    *slot = path->disk;
    return 0;
  }
  char disk[128];
  if (DiskPartitionNumRemove(name, disk, sizeof disk) < 0) return FAILED("Failed to get device name");
  const std::string device = DevicePath(disk);
  const auto units = EnumExpansionUnits();
  if (!units) return -1;
  for (const EBOX_INFO *unit = units->get(); unit; unit = unit->next) {
    const int place = TLIBCSzListFind(unit->disks, device.c_str());
    if (place < 0 || !TEBOEBoxIsPoweron(unit)) continue;
    *container = static_cast<int>(unit->sequence);
    *slot = place + 1;
    return 0;
  }
  return FAIL(kErrNotFound, "Cant't find the location of %s", device.c_str());
}
