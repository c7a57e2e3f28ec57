#pragma once

#include <time.h>

// In the zone that is in force now: it may have changed since the process began.
inline tm LocalTime(time_t when) {
  tm local = {};
  tzset();
  localtime_r(&when, &local);
  return local;
}
