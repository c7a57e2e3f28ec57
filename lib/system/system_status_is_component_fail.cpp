#include "common/common.h"

#include <tebosdk/system.h>

#include "system/system_status.h"

int TEBOIsComponentFail(const uint32_t *words, int signature, uint32_t *word) {
  if (!word) return FAIL(kErrBadParameter, "argument can't be NULL");
  if (TEBOSysStatusCompLookUp(words, signature, word) < 0) return -1;
  return (*word & kFailed) != 0;
}
