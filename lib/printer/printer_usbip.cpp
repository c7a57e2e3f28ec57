#include "common/common.h"

#include <signal.h>

#include "common/processes.h"
#include "printer/printer_internal.h"

int TEBOPrinterUSBIPCheck(const char *port, const char *busId) {
  const AsRoot root;
  if (!port || !busId) return RECORD(kErrBadParameter);
  if (TLIBCSupportGet("supportMFP") != 1) return -1;
  USB_DEV_INFO device;
  if (TEBOUSBDevGetInfo(port, &device) < 0) return FAILED("Get usb device[%s=%s] failed", port, busId);
  const std::string id = UsbPrinterId(device);
  StringHash settings;
  if (ReadPrinterSettings(id.c_str(), &settings) < 0) return FAILED("printer section(%s) not found", id.c_str());
  const char *mode = settings["mode"];
  if (!mode) return FAILED("printer section(%s) mode missing", id.c_str());
  if (strcmp(mode, "usbip") != 0) return 0;
  const int status = Run({"/usr/tebo/etc/rc.d/S90usbip.sh", "bindbyprinterid", id});
  return status < 0 || status == 255 ? FAILED("exec fail") : 0;
}

int TEBOPrinterMFPDaemonSocketClose() {
  const AsRoot root;
  if (AskDaemon("/var/run/usbipd.pid", SIGUSR2) == 0) return 0;
  pid_t daemons[256];
  const int count = TLIBCPs("usbipd", daemons, 256);
  if (count < 0) return FAILED("signal send fail!, errno=0x[%04X]", static_cast<unsigned>(TLIBCErrGet()));
  for (int i = 0; i < count; i++)
    if (kill(daemons[i], SIGUSR2) != 0) LOG(LOG_ERR, "signal send fail!, errno=%m");
  return 0;
}
