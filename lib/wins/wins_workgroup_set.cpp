#include "common/common.h"

#include "wins/wins_internal.h"

int TEBOWorkgroupSet(const char *workgroup) {
  const AsRoot root;
  if (INVALID(!workgroup)) return -1;
  return ChangeSambaGlobal([&](SambaSection &global) { return global.Set("workgroup", workgroup); },
                           LOCK_TEBOINFO | LOCK_WINDOWS | LOCK_SHARE);
}
