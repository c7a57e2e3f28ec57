#include "common/common.h"

#include "disk/disk_internal.h"

std::optional<ExpansionUnits> EnumExpansionUnits() {
  EBOX_INFO *units = nullptr;
  if (!SupportEBox() || TEBOEBoxInfoEnum(&units) < 0) return FAIL(kErrNotFound, "Failed to enum ebox"), std::nullopt;
  return ExpansionUnits(units, TEBOEBoxInfoEnumFree);
}
