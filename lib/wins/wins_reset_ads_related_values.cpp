#include "common/common.h"

#include "wins/wins_internal.h"

int WINIResetADSRelatedValues(int wanted, const WIN_ADS_VALUES *values) {
  const AsRoot root;
  if (!wanted) return 0;
  if (INVALID(!values)) return -1;
  const int changed = ChangeSambaGlobal([&](SambaSection &global) {
    return global.Set("security", TextIn(values->security)) && global.Set("realm", TextIn(values->realm)) &&
           global.Set("workgroup", TextIn(values->workgroup));
  });
  return changed < 0 ? -1 : 1;
}
