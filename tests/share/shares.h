// Shares for tests.
#pragma once

#include <tebosdk/share.h>

#include <memory>

#include "tests/test.h"

// Where tests of moves have a share, and where it goes.
inline constexpr char kOld[] = "/volumeUSB1/usbshare/web", kNew[] = "/volumeUSB2/usbshare/web";

struct FreeShare {
  void operator()(TEBOSHARE *share) const { TEBOShareFree(share); }
};
using TestShare = std::unique_ptr<TEBOSHARE, FreeShare>;

inline TestShare ReadShare(const char *name) {
  TEBOSHARE *share = nullptr;
  TEBOShareGet(name, &share);
  return TestShare(share);
}

// What a change of the share database gives, and leaves in the error record.
template <class Change>
int ChangeShares(const Change &change) {
  Shell("mkdir -p /usr/tebo/etc");
  CHECK(TLIBCFileLock(LOCK_SHARE | TLIBC_LOCK_EXCLUSIVE, 5) == 0);
  TEBOSHARE_DB *db = TEBOShareDBOpen();
  const int result = db ? change(db) : -1;
  if (db) TEBOShareDBClose(db);
  TLIBCFileUnlock(LOCK_SHARE);
  return result;
}

inline int StoreShare(const TEBOSHARE &share, const char *oldName = nullptr) {
  return ChangeShares([&](TEBOSHARE_DB *db) { return TEBOShareDBSet(db, oldName, &share); });
}

inline int StoreShare(const char *name, const char *path, uint32_t status = 0) {
  TEBOSHARE share = {};
  share.szName = name, share.szPath = path, share.status = status, share.keyLength = 32;
  return StoreShare(share);
}
