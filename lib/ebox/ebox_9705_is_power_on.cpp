#include "common/common.h"
#include "ebox/ebox_internal.h"

int TEBOEBox9705IsPowerOn(EBOX_UNIT_HANDLE *chip, const uint32_t *) {
  if (INVALID(!chip)) return -1;
  const int busy = IsEBoxBusy(chip);
  if (busy != 0) return busy > 0 ? 1 : RECORD(kErrCommand);
  uint32_t value;
  if (!TEBOEBoxGPIOInfoGet(18, chip, &value, 1)) return RECORD(kErrCommand);
  return value >> 5 & 1;
}
