#include "user/user_internal.h"

namespace {

bool IsSystemAccount(unsigned uid) { return uid < kFirstUid || (uid == 1025 && !TLIBUserCheckGuestSupport()); }

}  // namespace

int NextUserLine(USER_DB *db, TEBOUSER **user, uint32_t authType, int all) {
  Heap<char> key, value;
  int keyLength = 0, valueLength = 0;
  for (;;) {
    void *nextKey = key.release(), *nextValue = value.release();
    const int result = TLIBCBdbCursorGet(db->name, 1, &nextKey, &keyLength, &nextValue, &valueLength);
    key.reset(static_cast<char *>(nextKey));
    value.reset(static_cast<char *>(nextValue));
    if (result != 0) return TLIBCErrGet() == kErrNoMoreRecords ? -1 : RECORD(kErrNoSuchUser);
    const auto type = static_cast<uint32_t>(TEBOGetAuthType(key.get()));
    if (!(type & authType)) continue;
    const Heap<passwd> entry(TEBOUserUnpackPasswd(value.get()));
    if (!entry) return FAILED_BY("TEBOUserUnpackPasswd for %s failed", key.get());
    if (all || type != AUTH_LOCAL || !IsSystemAccount(entry->pw_uid))
      return TEBOUserAlloc(user, entry->pw_name, nullptr, entry->pw_uid, entry->pw_gid, entry->pw_gecos, entry->pw_dir,
                           entry->pw_shell, -1, 0, nullptr);
  }
}

int CompleteUser(USER_DB *db, TEBOUSER **user) {
  if ((*user)->authType != AUTH_LOCAL) return 0;
  const auto key = AccountKey((*user)->szName);
  if (!key) return -1;
  if (CacheGet(db->shadow, *key)) return TEBOUserDbGet(db, key->c_str(), user, 0);
  // Somebody who can't log in is listed all the same: as one whose account has ended.
  return TLIBCErrGet() == kErrKeyAbsent ? (*user)->expire = 0, 0 : -1;
}

int TEBOUserDbGetByCursor(USER_DB *db, TEBOUSER **user, uint32_t authType, int all) {
  if (INVALID(!db || !user)) return -1;
  return NextUserLine(db, user, authType, all) == 0 ? CompleteUser(db, user) : -1;
}
