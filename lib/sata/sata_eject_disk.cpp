#include "common/common.h"

#include <tebosdk/external.h>
#include <tebosdk/sata.h>
#include <tebosdk/smart.h>
#include <tebosdk/usb.h>
#include <tebosdk/usbbkp.h>

int TEBOSATAEjectDisk(const char *disk) {
  const AsRoot root;
  if (!disk) return FAIL(kErrBadParameter, "device name is NULL");
  if (TEBOSmartctlCommandInterfaceGet(disk) != ata_command_interface || TEBOUsbIsCardreader(disk)) return 0;
  const std::string path = Format("/sys/block/%s/device/delete", disk);
  return WriteInto(path, "1\n") ? 0 : FAIL(kErrWrite, "[%s] error", path.c_str());
}

int TEBOSATAHotPullOut(const char *disk) { return USBBKPHotPullOut(disk, EXTERNAL_SATA_DEVICE); }
