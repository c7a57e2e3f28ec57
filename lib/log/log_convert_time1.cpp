#include "common/common.h"

#include <tebosdk/log.h>

const char *TEBOLogConvertTime1(time_t seconds) {
  static char text[101];
  tm local{};
  localtime_r(&seconds, &local);
  strftime(text, sizeof text, "%Y/%m/%d %H:%M:%S", &local);
  return text;
}
