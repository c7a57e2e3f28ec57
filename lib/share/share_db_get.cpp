#include "common/common.h"

#include "share/share_internal.h"

// A stored share; nothing, recorded, when there is none or it can't be read.
static std::optional<std::string> StoredShare(TEBOSHARE_DB *db, std::string_view keyWithNul, Place caller = Here()) {
  void *value = nullptr;
  int length = 0;
  if (TLIBCBdbGet(db->shares, keyWithNul.data(), static_cast<int>(keyWithNul.size()), &value, &length) < 0) {
    if (TLIBCErrGet() == kErrKeyAbsent) TLIBCErrSetEx(kErrNoSuchShare, caller.file, caller.line);
    return std::nullopt;
  }
  const Heap<char> owner(static_cast<char *>(value));
  return std::string(owner.get(), static_cast<size_t>(length));
}

int TEBOShareDBGet(TEBOSHARE_DB *db, const char *name, TEBOSHARE **share) {
  if (!db || !name || !share) return RECORD(kErrBadParameter);
  const auto key = ShareKey(name);
  if (!key) return -1;
  const auto packed = StoredShare(db, {key->c_str(), key->size() + 1});
  return packed ? UnpackShare(*packed, share) : -1;
}

int TEBOShareDBCheckExists(TEBOSHARE_DB *db, const char *key, int keyLength, char *name, size_t size) {
  if (!db || !key || keyLength < 1 || (size && !name)) return RECORD(kErrBadParameter), 0;
  const auto packed = StoredShare(db, std::string(key, static_cast<size_t>(keyLength)) + '\0');
  if (!packed) return 0;
  if (!name) return 1;
  const size_t end = packed->find('\0');
  if (end == std::string::npos) {
    CopyText(name, size, "");
    return RECORD(kErrMalformed), 0;
  }
  return end < size && CopyText(name, size, packed->c_str());
}

int TEBOShareDBCursorGet(TEBOSHARE_DB *db, TEBOSHARE **share) {
  if (!db || !share) return RECORD(kErrBadParameter);
  void *key = nullptr, *value = nullptr;
  int keyLength = 0, length = 0, result;
  do result = TLIBCBdbCursorGet(db->shares, 1, &key, &keyLength, &value, &length);
  while (result == 0 && *static_cast<char *>(key) == '#');  // which begins no name
  const Heap<char> keyOwner(static_cast<char *>(key)), owner(static_cast<char *>(value));
  return result == 0 ? UnpackShare({owner.get(), static_cast<size_t>(length)}, share) : -1;
}
