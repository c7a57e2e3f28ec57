#include "common/common.h"

#include <tebosdk/ebox.h>

int TEBOEBoxUnitUniqueGetByDevPath(const char *path, char *label, int size) {
  if (INVALID(!path || !label || size < 1) || !SupportEBox()) return -1;
  Owned<EBOX_INFO, TEBOEBoxInfoEnumFree> units;
  if (TEBOEBoxInfoEnum(Out(units)) < 0) return -1;
  for (const EBOX_INFO *unit = units.get(); unit; unit = unit->next) {
    const int place = TLIBCSzListFind(unit->disks, path);
    if (place < 0) continue;
    std::string text = Format("%s-%u", unit->handle->operations.UniqueGet(unit->handle), unit->sequence).substr(0, 31);
    if (text.starts_with("Tebomark-")) text.erase(0, strlen("Tebomark-"));
    return CopyText(label, static_cast<size_t>(size), text) ? place : RECORD(kErrFailure);
  }
  return RECORD(kErrNotFound);
}
