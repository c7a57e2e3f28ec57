#include "common/common.h"

#include <tebosdk/disk.h>

#include "disk/disk_internal.h"

int TEBODiskDevicePathGetByPosition(int slot, int unit, char *path, size_t size) {
  if (!path || size == 0 || slot < 1 || unit < 0 || (unit == 0 && slot > 26)) {
    return FAIL(kErrBadParameter, "out put szDevPath can not be NULL and path length can't be zero");
  }
  if (unit == 0) return TEBODiskDevicePathGetByIndex(slot, path, size);
  const auto units = EnumExpansionUnits();
  if (!units) return -1;
  for (const EBOX_INFO *each = units->get(); each; each = each->next) {
    if (each->sequence != static_cast<uint32_t>(unit) || !TEBOEBoxIsPoweron(each)) continue;
    const char *device = TLIBCSzListGet(each->disks, slot - 1);
    if (!device) return FAIL(kErrNotFound, "Failed to find the device path");
    return CopyText(path, size, device) ? 0 : RECORD(kErrFailure);
  }
  return RECORD(kErrNotFound);
}
