#include "common/common.h"
#include "ebox/ebox_internal.h"

int TEBOEBoxWriteGpioCore(const char *gpioPath, uint32_t value) {
  return gpioPath && WriteInto(gpioPath, Format("0x%x", value));
}

std::optional<uint32_t> ReadGpioAnswer(const EBOX_UNIT_HANDLE *chip) {
  return ParseNumber<uint32_t>(KeyValue(chip->gpioPath, "gpio").value_or(""), 16);
}

int IsEBoxBusy(EBOX_UNIT_HANDLE *chip) {
  uint32_t busy = 0;
  if (chip->operations.EHProcessGet && !chip->operations.EHProcessGet(chip, &busy)) return -1;
  return busy != 0;
}
