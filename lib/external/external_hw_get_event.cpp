/*
 * Waits for an event of the BIOS driver and reads it; 1 means that the time ran out or that poll
 * or the ioctl failed.
 */
#include "common/common.h"

#include <poll.h>

#include "common/kernel/bios.h"

int TEBOHWGetEvent(int *event, int seconds) {
  const AsRoot root;
  if (INVALID(!event)) return -1;
  const Fd bios(OpenBiosDev());
  if (!bios) return RECORD(kErrOpen);
  pollfd ready = {bios.Get(), POLLIN, 0};
  // The cap keeps seconds * 1000 within an int.
  if (poll(&ready, 1, seconds < 0 ? -1 : std::min(seconds, INT_MAX / 1000) * 1000) <= 0) return 1;
  if (ioctl(bios.Get(), BIOS_EVENT, event) < 0) {
    puts("TEBOHWGetEvent: (ERROR) ioctl error");
    return 1;
  }
  return 0;
}
