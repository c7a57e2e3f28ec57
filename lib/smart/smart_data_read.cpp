#include "common/common.h"

#include <tebosdk/smart.h>

int SmartValuesRead(const char *disk, int fd, void *values) {
  return TEBOSmartctlCommandInterfaceGet(disk)(fd, SMART_CMD_READ_VALUES, values);
}

int SmartDataRead(const char *disk, void *values, void *thresholds) {
  if (!disk || !values) return FAIL(kErrBadParameter, "Bad parameter");
  const AsRoot root;
  const Fd fd = Open(disk, O_RDONLY | O_NONBLOCK);
  if (!fd) return FAIL(kErrOpen, "open device %s fail", disk);
  if (SmartValuesRead(disk, fd.Get(), values) != 0 && SmartValuesRead(disk, fd.Get(), values) != 0) {
    if (TLIBCErrGet() == kErrNotSupported) return -1;  // many disks have none, and callers ask all of them
    return FAILED("read value %s fail", disk);
  }
  if (!thresholds) return 0;
  if (TEBOSmartctlCommandInterfaceGet(disk)(fd.Get(), SMART_CMD_READ_THRESHOLDS, thresholds) != 0) {
    return FAILED("read threshhold %s fail", disk);
  }
  if (TEBOSmartChecksum(thresholds) != 0) return FAIL(kErrChecksum, "read threshhold %s fail", disk);
  return 0;
}
