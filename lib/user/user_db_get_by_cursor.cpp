#include "common/common.h"

#include "user/user_internal.h"

bool IsSystemAccount(unsigned uid) { return uid < kFirstUid || (uid == 1025 && !TLIBUserCheckGuestSupport()); }

int ListedUser(USER_DB *db, const char *nameUpper, TEBOUSER **user) {
  if (TEBOGetAuthType(nameUpper) != AUTH_LOCAL || CacheGet(db->shadow, nameUpper))
    return TEBOUserDbGet(db, nameUpper, user, 0);
  if (TLIBCErrGet() != kErrKeyAbsent) return -1;
  const auto line = CacheGet(db->name, nameUpper);
  const Heap<passwd> entry(line ? TEBOUserUnpackPasswd(line->c_str()) : nullptr);
  return entry ? TEBOUserAlloc(user, entry->pw_name, nullptr, entry->pw_uid, entry->pw_gid, entry->pw_gecos,
                               entry->pw_dir, entry->pw_shell, 0, 0, nullptr)
               : -1;
}

int TEBOUserDbGetByCursor(USER_DB *db, TEBOUSER **user, uint32_t authType, int all) {
  if (INVALID(!db || !user)) return -1;
  for (;;) {
    void *nextKey = nullptr, *nextValue = nullptr;
    int keyLength = 0, valueLength = 0;
    const int result = TLIBCBdbCursorGet(db->name, 1, &nextKey, &keyLength, &nextValue, &valueLength);
    const Heap<char> key(static_cast<char *>(nextKey)), value(static_cast<char *>(nextValue));
    if (result != 0) return TLIBCErrGet() == kErrNoMoreRecords ? -1 : RECORD(kErrNoSuchUser);
    const auto type = static_cast<uint32_t>(TEBOGetAuthType(key.get()));
    if (!(type & authType)) continue;
    const auto fields = ColonFields(value.get());
    const auto uid = fields.size() > 2 ? CachedId(fields[2]) : std::nullopt;
    if (!uid) return FAIL(kErrMalformed, "The account %s has no number", key.get());
    if (all || type != AUTH_LOCAL || !IsSystemAccount(*uid)) return ListedUser(db, key.get(), user);
  }
}
