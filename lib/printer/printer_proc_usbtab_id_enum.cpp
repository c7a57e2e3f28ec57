#include "common/common.h"

#include <tebosdk/printer.h>
#include <tebosdk/usb.h>

#include "common/external_disks.h"
#include "common/tmp_files.h"

int TEBOPrinterProcUsbtabIdEnum(PTLIBSZLIST *ids) {
  if (!ids || !*ids) return RECORD(kErrBadParameter);
  if (!IsOwnFile(kUsbTables.devices)) return 0;  // nothing was ever plugged in
  const StringHash devices;
  PTLIBSZHASH pairs = devices.get;
  const StringList keys;
  PTLIBSZLIST names = keys.get;
  if (!devices || !keys || TLIBCFileGetKeys(kUsbTables.devices, nullptr, &pairs, "=") < 0 ||
      TLIBCSzHashEnumKey(pairs, &names) < 0)
    return FAILED_BY("Enum printer from usbtab failed");
  for (const char *name : keys) {
    USB_DEV_INFO info;
    if (strncmp(name, "lp", 2) != 0 && strncmp(name, "ip", 2) != 0) continue;
    if (TEBOUSBDevGetInfo(name, &info) < 0)
      LOG(LOG_ERR, "get printer info failed, printer=%s", name);
    else if (*info.id && TLIBCSzListPush(ids, info.id) < 0)
      return RECORD(kErrNoMemory);
  }
  return 0;
}
