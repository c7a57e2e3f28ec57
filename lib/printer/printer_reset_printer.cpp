#include "common/common.h"

#include <sys/ioctl.h>

#include "printer/printer_internal.h"

int TEBOResetPrinter(const char *device) {
  const AsRoot root;
  constexpr unsigned long kSoftReset = 0x5009,
                          kStockSoftReset = 0x5007;  // the appliance's driver, and the kernel's own
  const Fd port(TEBOPrinterDevOpen(device, kPortRetries));
  if (!port) return device ? FAILED("open device [%s] error:(%d) %s", device, errno, strerror(errno)) : Failure();
  if (ioctl(port.Get(), kSoftReset) == 0) return 0;
  if (errno == ENOTTY && ioctl(port.Get(), kStockSoftReset) == 0) return 0;
  return FAILED("ioctl LPIOC_SOFT_RESET error:(%d) %s", errno, strerror(errno));
}
