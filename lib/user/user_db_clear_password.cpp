#include "common/common.h"

#include "user/user_internal.h"

int TEBOUserDbClearPassword(PTLIBCBDB shadow) {
  if (INVALID(!shadow)) return -1;
  if (TLIBCBdbCursorSetType(shadow, TLIBC_BDB_FIRST) != 0) return FAILED_BY("TLIBCBdbCursorSetType failed");
  void *key = nullptr, *value = nullptr;
  int keyLength = 0, valueLength = 0, result = 0;
  while (result >= 0 && TLIBCBdbCursorGet(shadow, 1, &key, &keyLength, &value, &valueLength) == 0)
    result = TEBOUserDbInsertShadow(shadow, static_cast<char *>(key), keyLength, static_cast<char *>(value),
                                    valueLength, nullptr);
  free(key);
  free(value);
  if (result < 0) return FAILED_BY("TEBOUserInsertShadow failed");
  return TLIBCErrGet() == kErrNoMoreRecords ? 0 : RECORD(kErrCursor);
}
