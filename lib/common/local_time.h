#pragma once

#include <time.h>

// In the zone that is in force now: it may have changed since the process began. All 0 for a time beyond all years.
inline tm LocalTime(time_t when) {
  tm local = {};
  tzset();
  localtime_r(&when, &local);
  return local;
}
