#include <algorithm>

#include "core_internal.h"

namespace {

char *Copy(const char *text) {
  char *copy = strdup(text);
  if (!copy) RECORD(TLIBC_ERR_NO_MEMORY);
  return copy;
}

bool HasIndex(const TLIBSZLIST *list, int index) { return list && index >= 0 && index < list->count; }

int Grow(PTLIBSZLIST list, int capacity) {
  if (capacity <= list->capacity) return 0;
  auto *items = static_cast<char **>(reallocarray(list->items, static_cast<size_t>(capacity), sizeof(char *)));
  if (!items) return RECORD(TLIBC_ERR_NO_MEMORY);
  list->items = items;
  list->capacity = capacity;
  return 0;
}

}  // namespace

PTLIBSZLIST TLIBCSzListAlloc(int capacity) {
  auto *list = static_cast<PTLIBSZLIST>(calloc(1, sizeof(TLIBSZLIST)));
  if (!list) return RECORD(TLIBC_ERR_NO_MEMORY);
  // A hint of thousands is common and most lists stay short: room comes with the items.
  if (Grow(list, std::clamp(capacity, 1, 16)) < 0) {
    free(list);
    return nullptr;
  }
  return list;
}

void TLIBCSzListFree(PTLIBSZLIST list) {
  if (!list) return;
  TLIBCSzListRemoveAll(list);
  free(list->items);
  free(list);
}

int TLIBCSzListInsert(PTLIBSZLIST *list, int index, const char *item) {
  if (!list || !*list || !item || index < 0 || index > (*list)->count) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  PTLIBSZLIST to = *list;
  if (to->count == to->capacity && Grow(to, to->capacity * 2) < 0) return -1;
  char *copy = Copy(item);
  if (!copy) return -1;
  std::copy_backward(to->items + index, to->items + to->count, to->items + to->count + 1);
  to->items[index] = copy;
  to->count++;
  return 0;
}

int TLIBCSzListPush(PTLIBSZLIST *list, const char *item) {
  return TLIBCSzListInsert(list, list && *list ? (*list)->count : 0, item);
}

char *TLIBCSzListGet(PTLIBSZLIST list, int index) { return HasIndex(list, index) ? list->items[index] : nullptr; }

int TLIBCSzListFind(PTLIBSZLIST list, const char *item) {
  if (!list || !item) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  for (int i = 0; i < list->count; i++)
    if (strcmp(list->items[i], item) == 0) return i;
  return -1;
}

int TLIBCSzListCaseFind(PTLIBSZLIST list, const char *item) {
  if (!list || !item) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  for (int i = 0; i < list->count; i++)
    if (TLIBCUnicodeUTF8StrCaseCmp(list->items[i], item) == 0) return i;
  return -1;
}

int TLIBCSzListSet(PTLIBSZLIST *list, int index, const char *item) {
  if (!list || !HasIndex(*list, index) || !item) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  char *copy = Copy(item);
  if (!copy) return -1;
  free(std::exchange((*list)->items[index], copy));
  return 0;
}

int TLIBCSzListRemove(PTLIBSZLIST list, int index) {
  if (!HasIndex(list, index)) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  free(list->items[index]);
  std::copy(list->items + index + 1, list->items + list->count, list->items + index);
  list->count--;
  return 0;
}

int TLIBCSzListRemoveAll(PTLIBSZLIST list) {
  if (!list) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  while (list->count > 0) free(list->items[--list->count]);
  return 0;
}

int TLIBCSzListPop(PTLIBSZLIST list) { return TLIBCSzListRemove(list, 0); }

int TLIBCSzListSortItems(PTLIBSZLIST list, int) {
  if (!list) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  std::stable_sort(list->items, list->items + list->count,
                   [](const char *a, const char *b) { return strcmp(a, b) < 0; });
  return 0;
}

int TLIBCSzListJoin(PTLIBSZLIST list, const char *separator, char **text, int *size) {
  if (!list || !separator || !text || !size) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  std::string joined;
  for (int i = 0; i < list->count; i++) joined.append(i ? separator : "").append(list->items[i]);
  void *block = *text;
  if (TLIBCCheckAndRealloc(&block, size, static_cast<int>(joined.size()) + 1) < 0) return -1;
  *text = static_cast<char *>(block);
  memcpy(*text, joined.c_str(), joined.size() + 1);
  return 0;
}

int TLIBCSzListOr(PTLIBSZLIST *list, PTLIBSZLIST other) {
  if (!list || !*list || !other) return RECORD(TLIBC_ERR_BAD_PARAMETER), 0;
  for (int i = 0; i < other->count; i++)
    if (TLIBCSzListFind(*list, other->items[i]) < 0 && TLIBCSzListPush(list, other->items[i]) < 0) return 0;
  return 1;
}

int TLIBCSzListAnd(PTLIBSZLIST list, PTLIBSZLIST other, int) {
  if (!list || !other) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  int kept = 0;
  for (int i = 0; i < list->count; i++) {
    if (TLIBCSzListFind(other, list->items[i]) >= 0)
      list->items[kept++] = list->items[i];
    else
      free(list->items[i]);
  }
  return list->count = kept;
}
