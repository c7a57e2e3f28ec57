/*
 * Formats a time as local date and time in a static buffer, which the next call overwrites.
 */
#include "common/common.h"

#include <tebosdk/log.h>

#include "common/local_time.h"

const char *TEBOLogConvertTime1(time_t seconds) {
  static char text[101];
  const tm local = LocalTime(seconds);
  strftime(text, sizeof text, "%Y/%m/%d %H:%M:%S", &local);
  return text;
}
