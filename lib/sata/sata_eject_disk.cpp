#include "common/common.h"

#include <tebosdk/external.h>
#include <tebosdk/sata.h>
#include <tebosdk/smart.h>
#include <tebosdk/usb.h>
#include <tebosdk/usbbkp.h>

#include "common/spaces/disk_users.h"

int TEBOSATAEjectDisk(const char *disk) {
  const AsRoot root;
  if (!disk) return FAIL(kErrBadParameter, "device name is NULL");
  if (TEBOSmartctlCommandInterfaceGet(disk) != ata_command_interface || TEBOUsbIsCardreader(disk)) return 0;
  const std::string path = Format("/sys/block/%s/device/delete", disk);
  if (access(path.c_str(), F_OK) != 0 && errno == ENOENT) return 0;  // it was torn out
  const DeviceHold hold(Format("/dev/%s", disk));
  if (!hold.isFree) return FAIL(kErrUnmount, "%s is in use", disk);
  return WriteInto(path, "1\n") ? 0 : FAIL(kErrWrite, "[%s] error", path.c_str());
}

int TEBOSATAHotPullOut(const char *disk) { return USBBKPHotPullOut(disk, EXTERNAL_SATA_DEVICE); }
