#include "common/common.h"

#include "wins/wins_internal.h"

int TEBOWorkgroupSet(const char *workgroup) {
  const AsRoot root;
  if (INVALID(!workgroup)) return -1;
  return ChangeSambaGlobal(
      [&](StringHash &global) {
        TrimMarkElements(global.get);
        return global.Set("workgroup", workgroup) ? 0 : RECORD(kErrNoMemory);
      },
      LOCK_TEBOINFO | 0x80 | LOCK_SHARE);
}
