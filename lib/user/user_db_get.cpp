#include "common/common.h"

#include "user/user_internal.h"

namespace {

// The shadow entry with its hash, from the cache that only root can read: the system looks through its whole file. Where
// a change is pending, opening that cache would discard it.
Heap<spwd> CachedSecret(const USER_DB *db, const char *nameUpper, const char *name) {
  const KeepRecord keep;
  const auto &lines = db->changes->lines;
  if (!std::all_of(std::begin(lines), std::end(lines), [](const LineChanges &each) { return each.IsEmpty(); }))
    return nullptr;
  const Owned<USER_SECRET_DB, TEBOUserSecretDbClose> secrets(TEBOUserSecretDbOpen());
  const auto line = secrets ? CacheGet(secrets->shadow, nameUpper) : std::nullopt;
  return Heap<spwd>(line && AccountName(*line) == name ? TEBOUserUnpackShadow(line->c_str()) : nullptr);
}

// The shadow entry of a user: with the hash, or the cached one without.
class ShadowEntry {
 public:
  ShadowEntry(USER_DB *db, const char *nameUpper, const char *name, bool withPassword) {
    if (const std::string *line = withPassword ? db->changes->lines[kShadowLines].Find(name) : nullptr)
      entry_.reset(TEBOUserUnpackShadow(line->c_str()));
    if (withPassword && !entry_) entry_ = CachedSecret(db, nameUpper, name);
    if (withPassword && !entry_) entry_.reset(TEBOUserSpwdGet(name, nullptr, Out(texts_)));
    withPassword_ = entry_ != nullptr;
    // A caller that may read the hash, but failed to, must not take "" for it, and store that.
    if (entry_ || (withPassword && AsRoot())) return;
    const auto line = CacheGet(db->shadow, nameUpper);
    if (line) entry_.reset(TEBOUserUnpackShadow(line->c_str()));
  }
  const spwd *operator->() const { return entry_.get(); }
  explicit operator bool() const { return entry_ != nullptr; }
  const char *Password() const { return withPassword_ ? entry_->sp_pwdp : ""; }

 private:
  Heap<char> texts_;
  Heap<spwd> entry_;
  bool withPassword_;
};

// The text that the account keeps in its line name:0:text. Nothing, recorded, when that can't be read.
std::optional<std::string> MiscText(USER_DB *db, const char *nameUpper) {
  const KeepRecord keep;
  const auto line = CacheGet(db->misc, nameUpper);
  if (!line) return TLIBCErrGet() == kErrKeyAbsent ? std::optional(std::string()) : std::nullopt;
  const auto fields = ColonFields(*line);
  return fields.size() == 3 ? std::optional(std::string(fields[2])) : std::nullopt;
}

}  // namespace

int TEBOUserDbGet(USER_DB *db, const char *nameUpper, TEBOUSER **user, int withPassword) {
  if (INVALID(!db || !nameUpper || !user)) return -1;
  const auto line = CacheGet(db->name, nameUpper);
  if (!line && TLIBCErrGet() != kErrKeyAbsent) return FAILED_BY("TLIBCBdbGet(%s) failed", nameUpper);
  if (!line) return RECORD(kErrNoSuchUser);
  const Heap<passwd> entry(TEBOUserUnpackPasswd(line->c_str()));
  if (!entry) return FAILED_BY("TEBOUserUnpackPasswd for %s failed", nameUpper);

  User found;
  int result;
  if (TEBOGetAuthType(entry->pw_name) == AUTH_LOCAL) {
    std::string realName(strlen(entry->pw_gecos) + 1, '\0');
    TLIBCStrDecodeColon(entry->pw_gecos, realName.data(), static_cast<int>(realName.size()));
    const ShadowEntry shadow(db, nameUpper, entry->pw_name, withPassword);
    if (!shadow) return FAILED_BY("Failed to read the shadow line of %s", nameUpper);
    const auto misc = MiscText(db, nameUpper);
    if (!misc) return FAIL(kErrMalformed, "TLIBCStrSep for %s failed", nameUpper);
    // Older versions stored some users without a home.
    const std::string home = *entry->pw_dir || entry->pw_uid < kFirstUid ? entry->pw_dir : HomeOf(entry->pw_name);
    result = TEBOUserAlloc(Out(found), entry->pw_name, shadow.Password(), entry->pw_uid, entry->pw_gid,
                           realName.c_str(), home.c_str(), entry->pw_shell, static_cast<int32_t>(shadow->sp_expire),
                           shadow->sp_min >= shadow->sp_max, misc->c_str());
  } else {
    result = TEBOUserAlloc(Out(found), entry->pw_name, nullptr, entry->pw_uid, entry->pw_gid, entry->pw_gecos,
                           entry->pw_dir, entry->pw_shell, -1, 0, nullptr);
  }
  if (result < 0) return -1;
  TEBOUserFree(std::exchange(*user, found.release()));
  return 0;
}
