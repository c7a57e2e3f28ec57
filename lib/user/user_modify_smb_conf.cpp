#include "common/common.h"

#include "common/samba/shares_to_read.h"
#include "user/user_internal.h"

int TEBOUserModifySmbConf(PTLIBSZHASH replacements) {
  if (INVALID(!replacements)) return -1;
  const ShareDb db(TEBOShareDBOpen());
  if (!db) return RECORD(kErrOpen);
  Share share;
  std::vector<Share> changed;  // stored after the walk, which would meet them again
  bool any = false;
  while (TEBOShareDBCursorGet(db.get(), Out(share)) == 0) {
    any = true;
    int replaced = 0;
    const auto now = [&](const char *list) { return ReplaceAccounts(list, replacements, &replaced); };
    const std::string deny = now(share->szDeny), readWrite = now(share->szReadWrite), readOnly = now(share->szReadOnly);
    if (replaced == 0) continue;
    TEBOSHARE values = *share;
    values.szDeny = deny.c_str();
    values.szReadWrite = readWrite.c_str();
    values.szReadOnly = readOnly.c_str();
    changed.emplace_back(TEBOShareAlloc(&values));
    if (!changed.back()) return FAILED_BY("Failed to change the lists of %s", share->szName);
  }
  if (TLIBCErrGet() != kErrNoMoreRecords) return FAILED_BY("TEBOShareDBCursorGet() error");
  for (const Share &each : changed)
    if (TEBOShareDBSet(db.get(), each->szName, each.get()) < 0)
      return FAILED_BY("TEBOShareDBSet %s failed", each->szName);
  return !any || TEBOShareDBDump(db.get()) == 0 ? 0 : FAILED_BY("TEBOShareDBDump failed");
}
