#include "common/common.h"

#include "wins/wins_internal.h"

int WINIResetADSRelatedValues(int wanted, const WIN_ADS_VALUES *values) {
  const AsRoot root;
  if (!wanted) return 0;
  if (INVALID(!values)) return -1;
  const int changed = ChangeSambaGlobal([&](StringHash &global) {
    TrimMarkElements(global.get);
    const bool set = global.Set("security", TextIn(values->security).c_str()) &&
                     global.Set("realm", TextIn(values->realm).c_str()) &&
                     global.Set("workgroup", TextIn(values->workgroup).c_str());
    return set ? 0 : RECORD(kErrNoMemory);
  });
  return changed < 0 ? -1 : 1;
}
