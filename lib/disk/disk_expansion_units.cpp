#include "common/common.h"

#include "disk/disk_internal.h"

std::optional<ExpansionUnits> EnumExpansionUnits() {
  ExpansionUnits units;
  if (!SupportEBox() || TEBOEBoxInfoEnum(Out(units)) < 0)
    return FAIL(kErrNotFound, "Failed to enum ebox"), std::nullopt;
  return units;
}
