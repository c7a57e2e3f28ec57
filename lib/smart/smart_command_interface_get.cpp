#include "common/common.h"

#include <tebosdk/disk.h>
#include <tebosdk/smart.h>

int sas_command_interface(int, int, void *) { return RECORD(kErrNotSupported); }

SMART_COMMAND_INTERFACE TEBOSmartctlCommandInterfaceGet(const char *disk) {
  const KeepRecord keep;  // a disk on no known port is no failure
  const int protocol = TEBODiskScsiProtocolGet(disk);
  int container = 0;
  DiskContainerGet(disk, &container);
  if (protocol == 1 || container == DISK_CONTAINER_USB) return sat_command_interface;
  if (protocol == 2) return sas_command_interface;
  return TEBODiskIsMvSocDriver(disk) == 1 ? marvell_command_interface : ata_command_interface;
}
