#include "common/common.h"

#include "share/share_internal.h"

static int DeleteKey(TEBOSHARE_DB *db, const std::string &key) {
  return TLIBCBdbDelete(db->shares, key.c_str(), static_cast<int>(key.size()) + 1);
}

int TEBOShareDBSet(TEBOSHARE_DB *db, const char *oldName, const TEBOSHARE *share) {
  if (!db || !share || !share->szName) return RECORD(kErrBadParameter);
  const auto key = ShareKey(share->szName), oldKey = oldName ? ShareKey(oldName) : key;
  if (!key || !oldKey) return -1;
  if (!oldName) {
    if (TEBOShareDBCheckExists(db, key->c_str(), static_cast<int>(key->size()), nullptr, 0))
      return RECORD(kErrShareExists);
    if (TLIBCErrGet() != kErrNoSuchShare) return -1;
  }
  const auto packed = PackShare(*share);
  if (!packed || MarkSharesChanged() < 0 ||
      TLIBCBdbSet(db->shares, key->c_str(), static_cast<int>(key->size()) + 1, packed->data(),
                  static_cast<int>(packed->size())) < 0)
    return -1;
  // The old record goes last, and the new one stays even when that fails: a share with two names can be renamed again, one
  // with none is lost with its rights.
  return *oldKey == *key || DeleteKey(db, *oldKey) == 0 || TLIBCErrGet() == kErrKeyAbsent ? 0 : -1;
}

int TEBOShareDBDelete(TEBOSHARE_DB *db, const char *name) {
  if (!db || !name) return RECORD(kErrBadParameter);
  const auto key = ShareKey(name);
  return key && MarkSharesChanged() == 0 && DeleteKey(db, *key) == 0 ? 0 : -1;
}
