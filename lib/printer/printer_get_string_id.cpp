#include "common/common.h"

#include <sys/ioctl.h>

#include "printer/printer_internal.h"

int TEBOPrinterGetStringId(const char *device, char *id, int size) {
  const AsRoot root;
  constexpr int kTries = 8;
  constexpr unsigned long kGetDeviceId = 0x8FFF5001;
  if (INVALID(!device || !id || size < 1)) return -1;
  const Fd port(TEBOPrinterDevOpen(device, kPortRetries));
  if (!port) {
    LOG(LOG_DEBUG, "open device [%s] error:(%d) %s", device, errno, strerror(errno));
    return -1;
  }
  unsigned char answer[4096] = {};  // the driver fills up to 4095 bytes: the length in two, then the text
  for (int tries = 0; ioctl(port.Get(), kGetDeviceId, answer) < 0; Pause(1'000'000)) {
    LOG(LOG_ERR, "ioctl LPIOC_GET_DEVICE_ID error:(%d) %s, retry: %d", errno, strerror(errno), tries);
    if (++tries == kTries) return FAILED("ioctl LPIOC_GET_DEVICE_ID error:(%d) %s", errno, strerror(errno));
  }
  const int declared = answer[0] << 8 | answer[1];
  CopyText(id, static_cast<size_t>(size), reinterpret_cast<const char *>(answer + 2));
  return declared > size ? declared : 0;
}
