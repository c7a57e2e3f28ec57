#include "common/common.h"

#include <tebosdk/ebox.h>

int TEBOEBoxGPIOInfoGet(int chipRegister, EBOX_UNIT_HANDLE *handle, uint32_t *value, int lock) {
  if (chipRegister == 0 || !handle || !value) return 0;
  const EBOX_OPERATIONS &chip = handle->operations;
  if (!chip.ReadGpio) return RECORD(kErrNotOffered), 0;
  if (lock && chip.Wait && !chip.Wait(handle)) return FAILED("Wait fail"), 0;
  const int read = chip.ReadGpio(handle, static_cast<uint32_t>(chipRegister), value);
  if (!read) FAILED("Read GPIO fail");
  if (lock && chip.Signal && !chip.Signal(handle)) FAILED("Signal fail");
  return read;
}
