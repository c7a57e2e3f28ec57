#include "user/user_internal.h"

namespace {

// The shadow entry with its hash: the one to be written, or the system's, or else the cached one. Without a hash the
// account would lose its password.
Heap<spwd> OldShadow(USER_DB *db, USER_SECRET_DB *secrets, const char *nameUpper, const char *name, Heap<char> &texts) {
  if (const std::string *line = db->changes->lines[kShadowLines].Find(name))
    return Heap<spwd>(TEBOUserUnpackShadow(line->c_str()));
  if (Heap<spwd> entry{TEBOUserSpwdGet(name, nullptr, Out(texts))}) return entry;
  const auto line = CacheGet(secrets->shadow, nameUpper);
  return Heap<spwd>(line ? TEBOUserUnpackShadow(line->c_str()) : nullptr);
}

}  // namespace

int TEBOUserDbUpdate(USER_DB *db, USER_SECRET_DB *secrets, const char *oldNameUpper, TEBOUSER *user) {
  const AsRoot root;
  return UpdateUser(db, secrets, oldNameUpper, user, nullptr);
}

int UpdateUser(USER_DB *db, USER_SECRET_DB *secrets, const char *oldNameUpper, const TEBOUSER *user,
               const StoredPassword *stored) {
  if (INVALID(!db || !secrets || !oldNameUpper || !user || !user->szName ||
              TEBOGetAuthType(user->szName) != AUTH_LOCAL))
    return -1;
  const auto key = AccountKey(user->szName);
  if (!key) return -1;
  const auto line = CacheGet(db->name, oldNameUpper);
  auto smb = CacheGet(secrets->smb, oldNameUpper);
  if (!line || !smb) return RECORD(kErrNoSuchUser);
  const Heap<passwd> old(TEBOUserUnpackPasswd(line->c_str()));
  Heap<char> texts;
  const Heap<spwd> shadow = old ? OldShadow(db, secrets, oldNameUpper, old->pw_name, texts) : nullptr;
  if (!shadow) return FAILED_BY("Failed to read the account of %s", oldNameUpper);
  // An account keeps a name that was valid once.
  if (strcmp(old->pw_name, user->szName) != 0 && !TLIBUserNameIsValid(user->szName)) return RECORD(kErrBadUserName);
  if (IsReservedUid(old->pw_uid)) {
    if (*key != oldNameUpper) return FAIL(kErrReservedUser, "Reserved user %s can't be renamed.", old->pw_name);
    if (user->uid != old->pw_uid)
      return FAIL(kErrReservedUser, "Uid of reserved user %s can't be changed.", old->pw_name);
  }
  if (*key != oldNameUpper && TEBOUserDbCheckExist(db, key->c_str(), nullptr, 0)) return RECORD(kErrUserExists);

  spwd entry = *shadow;
  entry.sp_expire = user->expire;
  if (!user->fNoChangePasswd != (shadow->sp_min < shadow->sp_max)) {
    entry.sp_min = user->fNoChangePasswd ? 100000 : 0;
    entry.sp_max = 99999;
  }
  if (stored) {
    const Heap<SMBPASSWD_ENTRY> fields(TEBOUserUnpackSmbPasswd(smb->c_str()));
    if (!fields) return -1;
    entry.sp_pwdp = stored->hash;
    smb = Format("%s:%u:%s:%s:%s:%s:", fields->name, fields->uid, stored->lm, stored->nt, fields->flags,
                 fields->lastChange);
  }
  const bool kept = stored || KeepsPassword(user->szPasswd, shadow->sp_pwdp);
  auto lines = kept ? LinesWithOldPassword(*user, entry, *smb) : LinesWithNewPassword(*user, entry);
  const std::string *pending = secrets->changes->lines[0].Find(old->pw_name);
  if (lines) lines->keepsSmbPassword = kept && !stored && (!pending || pending->ends_with(kKeepsPassword));
  return lines ? StoreUser(db, secrets, old.get(), user, *lines) : -1;
}
