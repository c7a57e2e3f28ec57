#include "common/common.h"

#include <tebosdk/ebox.h>

int TEBOEBoxIsPoweron(const EBOX_INFO *unit) {
  // A unit that can't be asked counts as running: its disks are there.
  return unit && unit->handle && unit->handle->operations.IsPowerOn(unit->handle, nullptr) != 0;
}
