// Changing the record of a share, after whatever took its time: others may have changed, renamed or deleted it since it was read.
//
//   return ChangeShare("web", "/volume1/web", [&](TEBOSHARE &share) { share.szPath = target.c_str(); });
//
// The record is read again under the lock of all shares: the one that has the folder by then, under this name or another. The
// change sets only the fields that the call is about; what their texts point to must live until the end. Samba is told:
// by the next process that reads shares, should this one be killed before it.
#pragma once

#include <tebosdk/error.h>
#include <tebosdk/share.h>

#include <string>

#include "base/failure.h"
#include "base/system.h"

// Calls change(TEBOSHARE_DB *) under the lock of all shares. Its result; -1, recorded, when they can't be changed now.
template <class Change>
int ChangeShares(const Change &change) {
  if (TLIBCFileLock(LOCK_SHARE | TLIBC_LOCK_EXCLUSIVE, 30) < 0) return RECORD(TLIBC_ERR_LOCK);
  int result = -1;
  if (TEBOSHARE_DB *const db = TEBOShareDBOpen()) {
    result = change(db);
    TEBOShareDBClose(db);
  }
  TLIBCFileUnlock(LOCK_SHARE);
  return result;
}

// 0; -1, recorded, with 0x1400 when no share has the folder any more.
template <class Change>
int ChangeShare(const std::string &name, const std::string &folder, const Change &change) {
  return ChangeShares([&](TEBOSHARE_DB *db) -> int {
    TEBOSHARE *found = nullptr;
    bool isFound = TEBOShareDBGet(db, name.c_str(), &found) == 0 && found->szPath == folder;
    while (!isFound && TEBOShareDBCursorGet(db, &found) == 0) isFound = found->szPath == folder;
    const Heap<TEBOSHARE> old(found);
    if (!isFound) return TLIBCErrGet() == kErrNoMoreRecords ? int{RECORD(kErrNoSuchShare)} : -1;
    TEBOSHARE changed = *old;
    change(changed);
    return TEBOShareDBSet(db, old->szName, &changed) < 0 ? -1 : TEBOShareDBDump(db);
  });
}

// Whether a share has the folder: 1 or 0; -1 when the shares can't be read. It waits for nobody.
inline int HasShare(const std::string &folder) {
  TEBOSHARE_DB *const db = TEBOShareDBOpen();
  if (!db) return -1;
  TEBOSHARE *found = nullptr;
  bool isFound = false;
  while (!isFound && TEBOShareDBCursorGet(db, &found) == 0) isFound = found->szPath == folder;
  const Heap<TEBOSHARE> owner(found);
  const int result = isFound ? 1 : TLIBCErrGet() == kErrNoMoreRecords ? 0 : -1;
  TEBOShareDBClose(db);
  return result;
}
