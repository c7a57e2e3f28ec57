#include "common/common.h"

#include <limits.h>
#include <tebosdk/fs.h>
#include <tebosdk/sata.h>
#include <tebosdk/share.h>
#include <tebosdk/usb.h>
#include <tebosdk/usbbkp.h>
#include <tebosdk/volume.h>

#include "common/tmp_files.h"
#include "common/volumes/external_disks.h"

// Whether a card that is pulled out held a share. The reader itself stays, with what else is mounted from it.
static bool HoldsShare(const char *reader) {
  StringList names;
  if (TEBOShareEnum(&names.get, SHARE_TYPE_USB) < 0) return true;  // perhaps
  for (const char *name : names) {
    char path[PATH_MAX], device[128];
    if (TEBOSharePathGet(name, path, sizeof path) == 0 && TEBOVolPathToDevPath(path, device, sizeof device) == 0 &&
        PartitionOnDisk(device, reader))
      return true;
  }
  return false;
}

// Which disk has a name: the next one may get it while this one leaves.
static std::string Holder(const ExternalTables &tables, const char *name) {
  return OwnKeyValue(tables.devices, name).value_or("") + ' ' + OwnKeyValue(tables.guids, name).value_or("");
}

int USBBKPHotPullOut(const char *disk, int portType) {
  const AsRoot root;
  if (!disk) return RECORD(kErrBadParameter);
  const ExternalTables &tables = IsUsbPort(portType) ? kUsbTables : kEsataTables;
  const std::string leaving = Holder(tables, disk);
  Run({"/usr/tebo/bin/backup_local_hotpull", "-out", disk});
  if (Holder(tables, disk) != leaving) return 0;
  const bool isUsb = IsUsbPort(portType), isReader = portType == EXTERNAL_USB_DEVICE && TEBOUsbIsCardreader(disk);
  if ((!isReader || HoldsShare(disk)) && TLIBVolumeExternalUnmount(disk, 1) < 0)
    return FAIL(kErrUnmount, "Fail to un-mount [%s] %s device, errno=[0x%04X]", disk, isUsb ? "usb" : "sata",
                TLIBCErrGet());
  if (!isUsb && TEBOSATAEjectDisk(disk) < 0) return FAILED("Fail to eject [%s] sata device", disk);

  const FileLock lock(LOCK_USBIDMAP | TLIBC_LOCK_EXCLUSIVE, 510);
  if (!lock) return FAIL(kErrLock, "TLIBCFileLock() failed.");
  if (Holder(tables, disk) != leaving) return 0;
  // Disks that are gone are looked for in the table of devices, so this comes last.
  if (IsOwnFile(tables.guids) && TLIBCFileRemoveKey(tables.guids, disk) < 0)
    return FAILED("Remove %s [%s] failed.", tables.guids, disk);
  if (IsOwnFile(tables.devices) && TLIBCFileRemoveKey(tables.devices, disk) == 1) return 0;
  return FAIL(kErrKeyAbsent, "Remove %s [%s] failed.", tables.devices, disk);
}

// Only a sure answer counts: what is taken for gone is unmounted.
static bool IsGone(const char *disk) {
  int bus, device;
  USB_DEV_INFO info;
  if (TEBOUSBIGetNumByName(disk, &bus, &device) == 0) return TEBOUSBIDevGetInfo(disk, &info, bus, device) < 0;
  return access(Format("/sys/class/block/%s", disk).c_str(), F_OK) != 0;
}

int TEBOUSBCheckAllDevUnmount() {
  const AsRoot root;
  if (!IsOwnFile(kUsbTables.devices)) return 0;
  StringHash devices;
  StringList names;
  if (!devices || !names || access("/sys/bus/usb/devices", X_OK) != 0) return RECORD(kErrFailure);
  if (TLIBCFileGetKeys(kUsbTables.devices, nullptr, &devices.get, "=") < 0) return -1;
  TLIBCSzHashEnumKey(devices.get, &names.get);
  int handled = 0;
  for (const char *name : names) {
    if ((strncmp(name, "sd", 2) != 0 && strncmp(name, "usb", 3) != 0) || !IsGone(name)) continue;
    LOG(LOG_ERR, "device %s is not in kernel.", name);
    handled += USBBKPHotPullOut(name, EXTERNAL_USB_DEVICE) == 0;
  }
  return handled > 0;
}
