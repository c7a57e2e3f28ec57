#include "common/common.h"
#include "ebox/ebox_internal.h"

int TEBOEBox3xxxIsPowerOn(EBOX_UNIT_HANDLE *chip, const uint32_t *input) {
  if (INVALID(!chip)) return -1;
  const int busy = IsEBoxBusy(chip);
  if (busy != 0) return busy;
  uint32_t value;
  if (input)
    value = *input;
  else if (!TEBOEBoxGPIOInfoGet(4, chip, &value, 1))
    return -1;
  constexpr uint32_t kPoweredOff = 2;
  return !(value & kPoweredOff);
}
