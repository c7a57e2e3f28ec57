#include "common/common.h"

#include <tebosdk/printer.h>

int TEBOPrinterDevOpen(const char *device, int retries) {
  const AsRoot root;
  if (!device) return FAILED("bad parameter.");
  const std::string path = strncmp(device, "/dev/", 5) == 0 ? device : Format("/dev/usb/%s", device);
  for (;; Pause(1'000'000)) {
    Fd port = Open(path.c_str(), O_RDONLY);
    if (port || errno != EBUSY) return port.Release();
    if (retries-- <= 0) return FAILED("%s device open fail reach max, abort.", device);
    LOG(LOG_DEBUG, "%s device busy, retring...", device);
  }
}
