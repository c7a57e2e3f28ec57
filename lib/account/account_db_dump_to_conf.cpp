/*
 * Writes a database's records to an open file, walking a cursor from the first one on, a line each
 * unless the caller's function writes them.
 */
#include "common/common.h"

#include <tebosdk/account.h>

int TEBODbDumpToConf(PTLIBCBDB cache, FILE *file, TEBODB_DUMP dump, void *argument) {
  if (INVALID(!cache || !file)) return -1;
  if (TLIBCBdbCursorSetType(cache, TLIBC_BDB_FIRST) != 0) return FAILED_BY("TLIBCBdbCursorSetType failed");
  Heap<void> key, value;
  int keyLength = 0, valueLength = 0;
  while (TLIBCBdbCursorGet(cache, 1, Out(key), &keyLength, Out(value), &valueLength) == 0) {
    const char *const text = static_cast<const char *>(value.get());
    const int result = dump ? dump(file, static_cast<const char *>(key.get()), keyLength, text, valueLength, argument)
                            : fprintf(file, "%s\n", text);
    if (result < 0) return FAILED_BY("Dump DB failed");
  }
  // The loop ends on any failure of the cursor, so only the code for the end of the database
  // proves that nothing was left out.
  return TLIBCErrGet() == TLIBC_ERR_DATABASE_END ? 0 : -1;
}
