#include "common/common.h"

#include <tebosdk/ebox.h>

int TEBOEBoxUnitIsPowerOn(EBOX_UNIT_HANDLE *unit, const uint32_t *input) {
  EBOX_UNIT_HANDLE *chip = unit ? unit->next : nullptr;
  return chip && chip->operations.IsPowerOn ? chip->operations.IsPowerOn(chip, input) : -1;
}

const char *TEBOEBoxUnitUniqueGet(EBOX_UNIT_HANDLE *unit) {
  EBOX_UNIT_HANDLE *chip = unit ? unit->next : nullptr;
  return chip && chip->operations.UniqueGet ? chip->operations.UniqueGet(chip) : "Unknown";
}
