#include "common/common.h"

#include "wins/wins_internal.h"

int TrimMarkElements(PTLIBSZHASH section) {
  StringList keys;
  if (!keys || TLIBCSzHashEnumKey(section, &keys.get) < 0) return RECORD(kErrNoMemory);
  int removed = 0;
  for (const char *key : keys)
    if (*key == ';' || *key == '#') TLIBCSzHashRemoveKey(section, key), removed++;
  return removed;
}
