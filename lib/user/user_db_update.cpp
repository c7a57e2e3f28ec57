#include "common/common.h"

#include "user/user_internal.h"

namespace {

// What is stored of an account that is to be changed.
struct OldUser {
  Heap<passwd> entry;
  Heap<spwd> shadow;
  Heap<char> texts;
  std::string smb;
};

std::optional<OldUser> ReadOldUser(USER_DB *db, USER_SECRET_DB *secrets, const char *nameUpper, Place caller = Here()) {
  const auto line = CacheGet(db->name, nameUpper), smb = CacheGet(secrets->smb, nameUpper);
  if (!line || !smb) return TLIBCErrSetEx(kErrNoSuchUser, caller.file, caller.line), std::nullopt;
  OldUser old;
  old.entry.reset(TEBOUserUnpackPasswd(line->c_str()));
  if (old.entry) old.shadow = ShadowToChange(db, secrets, nameUpper, old.entry->pw_name, old.texts);
  old.smb = *smb;
  if (old.shadow) return old;
  LogLineWithRecord(LOG_ERR, caller.file, caller.line, "Failed to read the account of %s", nameUpper);
  return std::nullopt;
}

}  // namespace

Heap<spwd> ShadowToChange(USER_DB *db, USER_SECRET_DB *secrets, const char *nameUpper, const char *name,
                          Heap<char> &texts) {
  const std::string *pending = db->changes->lines[kShadowLines].Find(name);
  const auto line = pending ? *pending : CacheGet(secrets->shadow, nameUpper);
  if (!line || AccountName(*line) != name) return Heap<spwd>(TEBOUserSpwdGet(name, nullptr, Out(texts)));
  // As the system reads it: an empty field stays one.
  const size_t size = line->size() + 1;
  texts.reset(static_cast<char *>(malloc(size)));
  Heap<spwd> entry(static_cast<spwd *>(malloc(sizeof(spwd))));
  spwd *found = nullptr;
  if (texts && entry && sgetspent_r(line->c_str(), entry.get(), texts.get(), size, &found) == 0) return entry;
  return RECORD(kErrMalformed);
}

int TEBOUserDbUpdate(USER_DB *db, USER_SECRET_DB *secrets, const char *oldNameUpper, TEBOUSER *user) {
  const AsRoot root;
  return UpdateUser(db, secrets, oldNameUpper, user, nullptr);
}

int UpdateUser(USER_DB *db, USER_SECRET_DB *secrets, const char *oldNameUpper, const TEBOUSER *user,
               const StoredPassword *hashed) {
  if (INVALID(!db || !secrets || !oldNameUpper || !user || !user->szName ||
              TEBOGetAuthType(user->szName) != AUTH_LOCAL))
    return -1;
  const auto key = AccountKey(user->szName);
  const auto old = key ? ReadOldUser(db, secrets, oldNameUpper) : std::nullopt;
  if (!old) return -1;
  const passwd &stored = *old->entry;
  // An account keeps a name that was valid once.
  if (strcmp(stored.pw_name, user->szName) != 0 && !TLIBUserNameIsValid(user->szName)) return RECORD(kErrBadUserName);
  if (IsReservedUid(stored.pw_uid)) {
    if (*key != oldNameUpper) return FAIL(kErrReservedUser, "Reserved user %s can't be renamed.", stored.pw_name);
    if (user->uid != stored.pw_uid)
      return FAIL(kErrReservedUser, "Uid of reserved user %s can't be changed.", stored.pw_name);
  }
  if (*key != oldNameUpper && TEBOUserDbCheckExist(db, key->c_str(), nullptr, 0)) return RECORD(kErrUserExists);

  spwd entry = *old->shadow;
  entry.sp_expire = user->expire;
  if (!user->fNoChangePasswd != (entry.sp_min < entry.sp_max)) {
    entry.sp_min = user->fNoChangePasswd ? 100000 : 0;
    entry.sp_max = 99999;
  }
  const WholeUser whole(*user, &stored);
  std::optional<UserLines> lines;
  if (KeepsPassword(whole.record.szPasswd, entry.sp_pwdp)) {
    const std::string *pending = secrets->changes->lines[0].Find(stored.pw_name);
    lines = LinesWithOldPassword(whole.record, entry, old->smb);
    if (lines) lines->keepsSmbPassword = !pending || pending->ends_with(kKeepsPassword);
  } else if (const auto password = hashed ? *hashed : HashPassword(whole.record.szPasswd)) {
    lines = LinesWithNewPassword(whole.record, entry, *password);
  }
  return lines ? StoreUser(db, secrets, &stored, user, *lines) : -1;
}

int ImportPassword(USER_DB *db, USER_SECRET_DB *secrets, const char *nameUpper, const TEBOUSER *user,
                   const StoredPassword &password) {
  const auto old = ReadOldUser(db, secrets, nameUpper);
  const Heap<SMBPASSWD_ENTRY> smb(old ? TEBOUserUnpackSmbPasswd(old->smb.c_str()) : nullptr);
  if (!smb) return -1;
  std::string hash = password.hash;
  spwd entry = *old->shadow;
  entry.sp_pwdp = hash.data();
  const auto lines = LinesWithOldPassword(*user, entry,
                                          Format("%s:%u:%s:%s:%s:%s:", smb->name, smb->uid, password.lm.c_str(),
                                                 password.nt.c_str(), smb->flags, smb->lastChange));
  return lines ? StoreUser(db, secrets, old->entry.get(), user, *lines) : -1;
}
