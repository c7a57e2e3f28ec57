#include "core_internal.h"

// Items are only appended and visited in order: an array does that best.
struct TLIBDLIST {
  TLIBC_COPY copy;
  TLIBC_RELEASE release;
  std::vector<void *> items;
};

PTLIBCDLIST TLIBCDListAlloc(TLIBC_COPY copy, TLIBC_RELEASE release) {
  if (!copy || !release) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  auto *list = new (std::nothrow) TLIBDLIST{copy, release, {}};
  if (!list) RECORD(TLIBC_ERR_NO_MEMORY);
  return list;
}

int TLIBCDListAppend(PTLIBCDLIST list, const void *record) {
  if (!list || !record) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  void *copy = list->copy(record);
  if (!copy) return RECORD(TLIBC_ERR_NO_MEMORY);
  list->items.push_back(copy);
  return 0;
}

int TLIBCDListCount(PTLIBCDLIST list) {
  return list ? static_cast<int>(list->items.size()) : RECORD(TLIBC_ERR_BAD_PARAMETER);
}

void TLIBCDListFree(PTLIBCDLIST list) {
  if (!list) return;
  for (void *item : list->items) list->release(item);
  delete list;
}

int TLIBCDListForEach(PTLIBCDLIST list, int (*visit)(void *record, void *argument), void *argument) {
  if (!list || !visit) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  for (size_t i = 0; i < list->items.size(); i++)  // a visitor may append
    if (const int result = visit(list->items[i], argument); result < 0) return result;
  return 0;
}
