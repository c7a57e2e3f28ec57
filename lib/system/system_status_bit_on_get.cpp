#include "common/common.h"

#include <tebosdk/system.h>

#include "system/system_status.h"

int TEBOSysStatusBitOnGet(uint8_t *units, int size, uint32_t word) {
  if (!units) return FAIL(kErrBadParameter, "bit array can't NULL");
  if (size != TEBO_STATUS_UNITS) return FAIL(kErrBadParameter, "bit array size is not big enough");
  for (int unit = 0; unit < size; unit++) units[unit] = (word & UnitBit(unit)) != 0;
  return 0;
}
