#include "common/common.h"

#include <tebosdk/external.h>

static const char *Pattern(DISK_PORT_TYPE type) {
  switch (type) {
    case BOOT_DEVICE:
      return "/sys/block/teboboot";
    case ISD_DEVICE:
      return "/sys/block/isd*";
    case INTERNAL_DEVICE:
    case EXTERNAL_SATA_DEVICE:
    case EUNIT_DEVICE:
    case EXTERNAL_USB_DEVICE:
    case CACHE_DEVICE:
      return "/sys/block/sd*";
    default:
      return nullptr;
  }
}

int TEBODiskPortEnum(DISK_PORT_TYPE type, PTLIBSZLIST *list) {
  if (!list || !*list || type == UNKNOWN_DEVICE) return FAIL(kErrBadParameter, "device name list can not be NULL");
  const char *pattern = Pattern(type);
  if (!pattern) return FAIL(kErrBadParameter, "disk port type doesn't exist");
  const auto disks = Glob(pattern);
  if (!disks) return -1;
  for (const std::string &disk : *disks) {
    const char *name = BaseName(disk);
    if (TEBODiskPortCheck(name) == type && TLIBCSzListPush(list, name) < 0) return -1;
  }
  TLIBCSzListSortItems(*list, 1);
  return 0;
}
