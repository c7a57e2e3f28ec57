#include "common/common.h"

#include <tebosdk/system.h>

#include "system/system_status.h"

int TEBOSysStatusAdd(uint32_t *word, int signature, int failed, int unit) {
  if (!word) return FAIL(kErrBadParameter, "argument can't be NULL");
  if ((*word & kSignature) == 0 && TEBOSysStatusCompLookUp(nullptr, signature, word) < 0)
    return FAILED("can't find signature 0x%x", static_cast<unsigned int>(signature));
  const auto component = static_cast<uint32_t>(signature);
  if (failed) {
    *word |= component | UnitBit(unit) | kFailed;
  } else {
    const uint32_t others = *word & kUnits & ~UnitBit(unit);
    *word = others ? others | component | kFailed : component;
  }
  return 0;
}
