#include "common/common.h"

#include <linux/hdreg.h>
#include <sys/ioctl.h>

#include "diskpower/diskpower_internal.h"

bool ListOwnDisks(StringList &disks, Place caller) {
  if (TEBODiskPortEnum(INTERNAL_DEVICE, &disks.get) < 0)
    return FAIL_AT(caller, kErrNotFound, "Can't enum all internal disk devices"), false;
  if (TEBODiskPortEnum(EXTERNAL_SATA_DEVICE, &disks.get) < 0)
    return FAIL_AT(caller, kErrNotFound, "Can't enum all external sata devices"), false;
  return true;
}

std::string DiskAttributePath(const char *disk, const char *attribute) {
  return Format("/sys/block/%s/device/%s", BaseName(disk), attribute);
}

std::optional<std::string> DiskAttribute(const char *disk, const char *attribute) {
  return ReadFirstLine(DiskAttributePath(disk, attribute));
}

bool SendDriveCommand(const Fd &disk, uint8_t command, uint8_t count, uint8_t feature) {
  uint8_t registers[4] = {command, count, feature, 0};
  return ioctl(disk.Get(), HDIO_DRIVE_CMD, registers) == 0;
}
