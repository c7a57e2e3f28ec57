#include "wins/wins_internal.h"

int WINIResetADSRelatedValues(int wanted, const WIN_ADS_VALUES *values) {
  if (!wanted) return 0;
  if (INVALID(!values)) return -1;
  const int changed = ChangeSambaGlobal([&](StringHash &global) {
    TrimMarkElements(global.get);
    const bool set = global.Set("security", values->security) && global.Set("realm", values->realm) &&
                     global.Set("workgroup", values->workgroup);
    return set ? 0 : RECORD(kErrNoMemory);
  });
  return changed < 0 ? -1 : 1;
}
