#include "common/common.h"

#include "common/files.h"
#include "printer/printer_internal.h"

std::string UsbPrinterId(const USB_DEV_INFO &device) {
  if (*device.id || !device.vendorId || !device.productId) return device.id;
  const auto paths = Glob(Format("/sys/bus/usb/devices/%d-*/devnum", device.bus));
  if (!paths) return {};
  for (const std::string &path : *paths)
    if (ParseNumber(Trim(ReadFirstLine(path).value_or(""))) == device.device)
      return Format("%04x:%04x:port-%s", device.vendorId, device.productId, BaseName(path.substr(0, path.rfind('/'))));
  return {};
}
