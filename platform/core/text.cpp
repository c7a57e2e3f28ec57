#include "core_internal.h"
int TLIBCCheckAndRealloc(void **block, int *size, int needed) {
  if (!block || !size || needed < 0) return FAIL(TLIBC_ERR_BAD_PARAMETER);
  if (*block && *size >= needed) return 0;
  void *grown = realloc(*block, static_cast<size_t>(needed ? needed : 1));
  if (!grown) return FAIL(TLIBC_ERR_NO_MEMORY);
  *block = grown;
  *size = needed;
  return 0;
}
int TLIBCUnicodeUTF8StrCaseCmp(const char *a, const char *b) { return strcasecmp(a, b); }
