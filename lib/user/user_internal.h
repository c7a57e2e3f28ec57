#pragma once

#include <tebosdk/user.h>

#include "common/account_list.h"

// The users of a directory, which its client keeps.
inline constexpr char kDirectoryUsers[] = "/usr/tebo/etc/private/ldap_user";
inline constexpr char kPasswd[] = "/etc/passwd", kShadow[] = "/etc/shadow", kUserConf[] = "/etc/tebouser.conf",
                      kSmbPasswd[] = "/usr/tebo/etc/private/smbpasswd";
inline constexpr char kCurrentUid[] = "#CURRENT_UID", kUidIndex[] = "_@UID__INDEX@_";
inline constexpr unsigned kFirstUid = 1024, kLastUid = 20000;

// The places of the account files in the list of changes.
enum { kPasswdLines, kUserConfLines, kShadowLines };

extern const AccountCaches<USER_DB> kUserCaches;
extern const AccountCaches<USER_SECRET_DB> kUserSecretCaches;

using User = Owned<TEBOUSER, TEBOUserFree>;
using UsersToRead = LockedToRead<LOCK_USER, TEBOUserDbOpen, TEBOUserDbClose>;
using SecretsToRead = LockedToRead<LOCK_USER, TEBOUserSecretDbOpen, TEBOUserSecretDbClose>;

// Fills a record with what the name service gave.
int UserOfEntry(const passwd &entry, TEBOUSER **user);

// A list of accounts, between commas, with those replaced whose names in upper case are keys: an empty text removes them.
// Adds how many to *replaced; nothing, recorded, on failure.
std::optional<std::string> ReplaceAccounts(std::string_view list, PTLIBSZHASH replacements, int *replaced,
                                           Place caller = Here());

// Accounts that can't be deleted, renamed or given another uid.
bool IsReservedUid(unsigned uid);

// The SHA-512 hash of a password with a salt of its own; nothing, recorded, on failure.
std::optional<std::string> HashPassword(const char *password, Place caller = Here());

// A line of /etc/shadow; negative numbers leave their fields empty.
std::string ShadowLine(const char *name, const spwd &entry);

// The lines of one user. The hash never reaches a cache: those are read by everybody.
struct UserLines {
  std::string passwd, conf, shadow, cachedShadow, smb;
};
// With its password hashed, or with the one that it has. Nothing, recorded, when that fails or a text can't be stored.
std::optional<UserLines> LinesWithNewPassword(const TEBOUSER &user, spwd entry, Place caller = Here());
std::optional<UserLines> LinesWithOldPassword(const TEBOUSER &user, const spwd &entry, const std::string &oldSmb,
                                              Place caller = Here());
// Puts a user in the place of an old one; either may be NULL. 0, or -1 and nothing has changed.
int StoreUser(USER_DB *db, USER_SECRET_DB *secrets, const passwd *old, const TEBOUSER *user, const UserLines &lines,
              Place caller = Here());

// Changes of the SMB password file, which Samba's programs write in place: nobody may replace it. It is locked for them
// until the object's end.
class SmbPasswdChange {
 public:
  explicit SmbPasswdChange(const LineChanges &changes, Place caller = Here());
  explicit operator bool() const { return ready_; }  // false: recorded
  std::vector<Patch> patches;

 private:
  bool Plan(const LineChanges &changes);
  std::optional<off_t> FreeLine(size_t length);

  Fd file_;
  std::string text_;
  bool ready_ = false;
};
