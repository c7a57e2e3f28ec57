/*
 * Finds the share whose folder holds a given path, by reading the database until one fits.
 */
#include "common/common.h"

#include "share/share_internal.h"

static constexpr int kByPath = 1;

int TEBOShareDBGetByAttrStr(TEBOSHARE_DB *db, const char *path, int type, TEBOSHARE **share) {
  if (INVALID(!db || !path || !share || type != kByPath)) return -1;
  const bool inBin = strstr(path, kShareBin);
  while (TEBOShareDBCursorGet(db, share) == 0) {
    const std::string_view folder = (*share)->szPath;
    // Path and share must agree on having "@sharebin" in them, so a path there isn't credited to a
    // share outside it, nor the reverse.
    if ((folder.find(kShareBin) != std::string_view::npos) == inBin && IsAtOrBelow(path, folder)) return 0;
  }
  return TLIBCErrGet() == kErrNoMoreRecords ? RECORD(kErrNoSuchShare) : -1;
}

int TEBOShareGetByAttrStr(const char *path, int type, TEBOSHARE **share) {
  if (INVALID(!path || !share)) return -1;
  const SharesToRead shares;
  return shares ? TEBOShareDBGetByAttrStr(shares.Get(), path, type, share) : -1;
}
