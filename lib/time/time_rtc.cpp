#include "common/common.h"

#include <tebosdk/time.h>

#include "common/kernel/bios.h"
#include "common/local_time.h"

int TEBORTCSet(time_t wanted) {
  const AsRoot root;
  const time_t when = wanted ? wanted : time(nullptr);
  tm utc;
  if (!gmtime_r(&when, &utc)) return RECORD(kErrQuery);
  const auto byte = [](int value) { return static_cast<uint8_t>(value); };
  BiosClock clock = {byte(utc.tm_sec),  byte(utc.tm_min), byte(utc.tm_hour), byte(utc.tm_wday),
                     byte(utc.tm_mday), byte(utc.tm_mon), byte(utc.tm_year)};
  const Fd bios(OpenBiosDev());  // a machine without it has no clock of its own to set
  if (bios && ioctl(bios.Get(), BIOS_CLOCK_WRITE, &clock) < 0)
    LOG(LOG_ERR, "Failed to set the hardware clock, errno=%m");
  return 0;
}

int TEBORTCGet(time_t *seconds) {
  if (INVALID(!seconds)) return -1;
  const time_t now = time(nullptr);
  const tm local = LocalTime(now);
  *seconds = now + local.tm_gmtoff - (local.tm_isdst > 0 ? 3600 : 0);
  return 0;
}
