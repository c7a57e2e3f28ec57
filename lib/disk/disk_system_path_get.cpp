#include "common/common.h"

#include <tebosdk/disk.h>

namespace {

const char *SystemDevice() {
  if (TLIBCSupportRAID()) return "/dev/md0";
  const bool bootsFromStorage =
      TLIBCSupportGet("support_buildin_storage") && TLIBCSupportGet("support_boot_from_internal");
  return bootsFromStorage ? "/dev/sda5" : "/dev/sda1";
}

const char *FirstDataDevice() {
  if (TLIBCSupportRAID()) return "/dev/md2";
  if (!TLIBCSupportGet("support_buildin_storage")) return "/dev/sda3";
  if (TLIBCSupportGet("support_vol_from_internal_usb")) return "/dev/sdb1";
  return TLIBCSupportGet("support_boot_from_internal") ? "/dev/sda6" : "/dev/sda3";
}

int Write(const char *device, char *path, size_t size) {
  if (!path || size == 0) {
    return FAIL(kErrBadParameter, "out put szDevPath can not be NULL and path length can't be zero");
  }
  return CopyText(path, size, device) ? 0 : RECORD(kErrFailure);
}

}  // namespace

int TEBODiskSysDevicePathGet(char *path, size_t size) { return Write(SystemDevice(), path, size); }
int TEBODiskFirstDataDevicePathGet(char *path, size_t size) { return Write(FirstDataDevice(), path, size); }
