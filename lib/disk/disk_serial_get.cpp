#include "common/common.h"

#include <tebosdk/disk.h>
#include <tebosdk/smart.h>

int DiskSerialGet(const char *path, char *serial, size_t size) {
  if (INVALID(!path || !serial || size == 0)) return -1;
  char firmware[256], number[256];
  if (SmartFirmAndSerialRead(path, firmware, sizeof firmware, number, sizeof number) < 0) {
    return FAILED_BY("SmartFirmAndSerialRead failed on [%s] ", path);
  }
  return CopyText(serial, size, number) ? 0 : RECORD(kErrFailure);
}
