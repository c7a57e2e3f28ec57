#include "user/user_internal.h"

namespace {

bool IsSystemAccount(unsigned uid) { return uid < kFirstUid || (uid == 1025 && !TLIBUserCheckGuestSupport()); }

// Somebody who can't log in is listed all the same: as one whose account has ended.
int WithoutShadow(const passwd &entry, TEBOUSER **user) {
  return TEBOUserAlloc(user, entry.pw_name, nullptr, entry.pw_uid, entry.pw_gid, entry.pw_gecos, entry.pw_dir,
                       entry.pw_shell, 0, 0, nullptr);
}

}  // namespace

int TEBOUserDbGetByCursor(USER_DB *db, TEBOUSER **user, uint32_t authType, int all) {
  if (INVALID(!db || !user)) return -1;
  Heap<char> key, value;
  int keyLength = 0, valueLength = 0;
  for (;;) {
    void *nextKey = key.release(), *nextValue = value.release();
    const int result = TLIBCBdbCursorGet(db->name, 1, &nextKey, &keyLength, &nextValue, &valueLength);
    key.reset(static_cast<char *>(nextKey));
    value.reset(static_cast<char *>(nextValue));
    if (result != 0) return TLIBCErrGet() == kErrNoMoreRecords ? -1 : RECORD(kErrNoSuchUser);
    if (!(static_cast<uint32_t>(TEBOGetAuthType(key.get())) & authType)) continue;
    const Heap<passwd> entry(TEBOUserUnpackPasswd(value.get()));
    if (!entry) return FAILED_BY("TEBOUserUnpackPasswd for %s failed", key.get());
    const bool local = TEBOGetAuthType(key.get()) == AUTH_LOCAL;
    if (!all && local && IsSystemAccount(entry->pw_uid)) continue;
    if (!local || CacheGet(db->shadow, key.get())) return TEBOUserDbGet(db, key.get(), user, 0);
    return TLIBCErrGet() == kErrKeyAbsent ? WithoutShadow(*entry, user) : -1;
  }
}
