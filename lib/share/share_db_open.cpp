#include "common/common.h"

#include "share/share_internal.h"

TEBOSHARE_DB *TEBOShareDBOpen() {
  const AsRoot root;
  const PTLIBCBDB shares = TLIBCBdbOpen(kShareDb, root ? TLIBC_BDB_CREATE : TLIBC_BDB_READ, 0);
  if (!shares) return FAILED_BY("TLIBCBdbOpen [%s] failed.", kShareDb);
  return new TEBOSHARE_DB{shares};
}

void TEBOShareDBClose(TEBOSHARE_DB *db) {
  if (!db) return static_cast<void>(RECORD(kErrBadParameter));
  TLIBCBdbClose(db->shares);
  delete db;
}

TEBOSHARE_DB *OpenFinishedShares() {
  FinishLeftShares();
  return TEBOShareDBOpen();
}

std::optional<std::string> ShareKey(const char *name, Place caller) {
  char key[492];
  if (TLIBCUnicodeUTF8StrUpper(name, key, sizeof key) >= 0) return key;
  LogLine(LOG_ERR, caller.file, caller.line, "TLIBCUnicodeUTF8StrUpper [%s] failed.", name);
  return std::nullopt;
}
