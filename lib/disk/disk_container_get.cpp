#include "common/common.h"

#include <tebosdk/disk.h>

int TEBODiskPortToContainer(DISK_PORT_TYPE type, int *container) {
  if (INVALID(!container)) return -1;
  switch (type) {
    case INTERNAL_DEVICE:
      *container = DISK_CONTAINER_INTERNAL;
      return 0;
    case EXTERNAL_SATA_DEVICE:
      *container = DISK_CONTAINER_ESATA;
      return 0;
    case EUNIT_DEVICE:
      *container = DISK_CONTAINER_EUNIT;
      return 0;
    case EXTERNAL_USB_DEVICE:
    case OTHER_SD_DEVICE:
      *container = DISK_CONTAINER_USB;
      return 0;
    case CACHE_DEVICE:
      *container = DISK_CONTAINER_CACHE;
      return 0;
    default:
      return RECORD(kErrPortType);
  }
}

int DiskContainerGet(const char *name, int *container) {
  if (!name || !container) return FAIL(kErrBadParameter, "bad paramters");
  return TEBODiskPortToContainer(TEBODiskPortCheck(name), container);
}
