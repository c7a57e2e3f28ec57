#include "common/common.h"

#include <tebosdk/system.h>

#include "system/system_status.h"

int TEBOSysStatusCompLookUp(const uint32_t *words, int signature, uint32_t *word) {
  if (!word) return FAIL(kErrBadParameter, "arguments can't be NULL");
  uint32_t read[TEBO_STATUS_WORDS] = {};
  if (!words && TEBOSysStatusGet(read) < 0) return -1;
  const uint32_t *from = words ? words : read;
  for (int i = 0; i < TEBO_STATUS_WORDS; i++) {
    if ((from[i] & kSignature) != static_cast<uint32_t>(signature)) continue;
    *word = from[i];
    return 0;
  }
  return RECORD(kErrNotFound);
}
