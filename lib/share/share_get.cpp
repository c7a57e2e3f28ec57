/*
 * Looks up one share by name, for its whole record, for its existence or for whether its status
 * lets it be used.
 */
#include "common/common.h"

#include "share/share_internal.h"

int TEBOShareGet(const char *name, TEBOSHARE **share) {
  if (!name || !share) return RECORD(kErrBadParameter);
  const SharesToRead shares;
  return shares ? TEBOShareDBGet(shares.Get(), name, share) : -1;
}

int TLIBShareIsExist(const char *name, int *exists) {
  if (!name || !*name || !exists) return RECORD(kErrBadParameter);
  const auto key = ShareKey(name);
  if (!key) return -1;
  const ShareDb db(TEBOShareDBOpen());
  if (!db) return RECORD(kErrOpen);
  *exists = TEBOShareDBCheckExists(db.get(), key->c_str(), static_cast<int>(key->size()), nullptr, 0);
  // A 0 in `exists` is an answer only with the error "no such share"; with others the lookup
  // itself failed.
  return *exists || TLIBCErrGet() == kErrNoSuchShare ? 0 : -1;
}

int TLIBShareIsAccessible(const char *name) {
  Share share;
  return TEBOShareGet(name, Out(share)) == 0 && !(share->status & (SHARE_LOCKED | SHARE_FORBIDDEN));
}
