#include "common/common.h"

#include <strings.h>
#include <sys/ioctl.h>

#include "common/numbers.h"
#include "common/tmp_files.h"
#include "common/volumes/external_disks.h"
#include "printer/printer_internal.h"

namespace {

constexpr const char *kDevices = kUsbTables.devices;

int RemovePort(const char *port) {
  return TLIBCFileRemoveKey(kDevices, port) < 0 ? FAILED("rm usbtab failed, key=%s", port) : 0;
}

// Whether a bus id lies at or below a place. Device 2 is not device 20.
bool IsAt(std::string_view busId, std::string_view place) {
  return busId.size() >= place.size() && strncasecmp(busId.data(), place.data(), place.size()) == 0 &&
         (busId.size() == place.size() || !isdigit(place.back()) || !isdigit(busId[place.size()]));
}

int PrinterUsbtabSet(bool enable, const char *port, const char *busId) {
  if (enable) {
    if (SetOwnKeyValue(kDevices, port, busId)) return 0;
    return FAILED("Set usbtab failed, devname=%s, device=%s", port, busId);
  }
  if (!IsOwnFile(kDevices)) return 0;
  if (!busId || !*busId) return RemovePort(port);
  StringHash pairs;
  StringList ports;
  if (!pairs || !ports) return RECORD(kErrNoMemory);
  if (TLIBCFileGetKeys(kDevices, nullptr, &pairs.get, "=") < 0) return -1;
  if (TLIBCSzHashEnumKey(pairs.get, &ports.get) < 0) return RECORD(kErrNoMemory);
  for (const char *each : ports)
    if (strncmp(each, "lp", 2) == 0 && IsAt(pairs[each], busId) && RemovePort(each) < 0) return -1;
  return 0;
}

int PrinterConfSetupByDevice(const USB_DEV_INFO &device, const std::string &deviceId) {
  PRINTER_DEV_INFO printer{};
  CopyText(printer.id, sizeof printer.id, UsbPrinterId(device));
  CopyText(printer.deviceId, sizeof printer.deviceId, deviceId);
  if (deviceId.empty()) LOG(LOG_ERR, "Bad parameter");
  for (const char *key : {"DES:", "MDL:"})  // the later one counts
    if (const size_t at = deviceId.find(key); at != std::string::npos)
      CopyText(printer.product, sizeof printer.product, deviceId.substr(at + 4, deviceId.find(';', at) - at - 4));
  if (!*printer.product) CopyText(printer.product, sizeof printer.product, InOneLine(device.product));
  CopyText(printer.producer, sizeof printer.producer, InOneLine(device.manufacturer));

  PRINTER_DEV_INFO stored{};
  const bool isOther =
      TEBOPRINTERDevInfoGet(printer.id, USB_KIND_PRINTER, &stored) == 0 && strcasecmp(stored.mode, "lpr") != 0;
  CopyText(printer.mode, sizeof printer.mode, isOther ? stored.mode : "usbip");
  if (TEBOPrinterConfSetup(&printer, 0) == 0) return 0;
  return FAILED_BY("setup printer.conf fail! (printerid: %s),", printer.id);
}

// The appliance's driver learns who prints; others refuse the request.
void TellDriver(const char *port, bool enable) {
  constexpr unsigned long kEnabled = 0x40005008, kDisabled = 0x40005007;
  const Fd device(TEBOPrinterDevOpen(port, 0));
  int nothing = 0;
  if (device) ioctl(device.Get(), enable ? kEnabled : kDisabled, &nothing);
}

}  // namespace

int TEBOPrinterEnableExt(int enable, const char *port, const char *busId) {
  const AsRoot root;
  constexpr int kLastPort = 1;
  const bool isPort = port && *port, isPlace = busId && *busId;
  if (enable && (!isPort || !isPlace)) return RECORD(kErrBadParameter);
  if (enable && NumberAfter("lp", port).value_or(0) > kLastPort) {
    LOG(LOG_ERR, "Exceed the max number of printers supported.");
    return 0;
  }
  // Before the lock, for which other devices wait: a printer that is busy answers late.
  char deviceId[4095] = "";
  if (enable) TEBOPrinterGetStringId(port, deviceId, sizeof deviceId);
  {
    const FileLock lock(LOCK_USBIDMAP | TLIBC_LOCK_EXCLUSIVE, 15);
    if (!lock) return FAIL(kErrLock, "TLIBCFileLock() failed.");
    if (!isPort && !isPlace) return FAILED("delete printer failed: no bus id");
    // Pulled out meanwhile: nobody would take it off the list again.
    USB_DEV_INFO device;
    if (enable && TEBOUSBDevBusnoGetInfo(busId, &device) < 0)
      return FAILED("TEBOUSBDevGetInfo failed. (0x%04X)", static_cast<unsigned>(TLIBCErrGet()));
    if (PrinterUsbtabSet(enable, port, busId) < 0)
      return FAILED("%s update entry %s=%s failed.(action=%d)(0x%04X)", kDevices, isPort ? port : "",
                    isPlace ? busId : "", enable, static_cast<unsigned>(TLIBCErrGet()));
    if (enable && PrinterConfSetupByDevice(device, InOneLine(deviceId)) < 0)
      return FAILED("Set Printer Conf failed(0x%04X), printer=%s", static_cast<unsigned>(TLIBCErrGet()), port);
  }
  if (isPort) TellDriver(port, enable);
  if (enable && PrinterSmbConfSetup() < 0) return FAILED("update smb.conf failed, printer=%s", port);
  return 0;
}

int TEBOPrinterEnable(int enable) { return TEBOPrinterEnableExt(enable, nullptr, nullptr); }
