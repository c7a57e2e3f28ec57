#include "common/common.h"

#include <tebosdk/disk.h>

#include "disk/disk_internal.h"

// The place in the unit's list, from 1; 0 when no unit lists the disk.
static int PlaceInUnit(const char *disk) {
  const KeepRecord keep;
  char label[32];
  return std::max(TEBOEBoxUnitUniqueGetByDevPath(DevicePath(disk).c_str(), label, sizeof label), -1) + 1;
}

int DiskPathParse(const char *name, DISK_PATH *path) {
  if (INVALID(!name || !path)) return -1;
  const DISK_PORT_TYPE port = TEBODiskPortCheck(name);
  if (port == UNKNOWN_DEVICE) return FAIL(kErrBadParameter, "bad paramters: unknown device, disk path: %s", name);
  char disk[32];
  const int partition = TEBODiskPartitionNumGet(strncmp(name, "/dev/", 5) == 0 ? name + 5 : name, disk, sizeof disk);
  const char *letters = strncmp(disk, "sd", 2) == 0 ? disk + 2 : disk;
  const int letter = letters[0] - 'a' + 1;
  if (partition < 0 || letter < 1 || letter > 26) {
    return FAIL(kErrBadParameter, "bad paramters: unknown device, disk path: %s", name);
  }
  int container = DISK_CONTAINER_INTERNAL;
  if (port == BOOT_DEVICE || port == ISD_DEVICE)
    LOG(LOG_ERR, "Unknown diskType");
  else if (TEBODiskPortToContainer(port, &container) < 0)
    return -1;

  *path = {letter, container, 0, partition};
  if (port == EUNIT_DEVICE) {
    path->unit = letter;
    if (letters[1]) path->disk = PlaceInUnit(disk);
  }
  return 0;
}
