#pragma once

#include <tebosdk/fs.h>
#include <tebosdk/user.h>

#include "common/accounts/account_chores.h"
#include "common/accounts/account_list.h"
#include "common/accounts/homes.h"
#include "common/last_will.h"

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

// Both databases, to be changed under an AccountsLock.
struct UsersToChange {
  const Owned<USER_DB, TEBOUserDbClose> db{TEBOUserDbOpen()};
  const Owned<USER_SECRET_DB, TEBOUserSecretDbClose> secrets{TEBOUserSecretDbOpen()};
  explicit operator bool() const { return db && secrets; }
};

// Refuses, recorded, what would leave no administrator whose account is valid: 0 or -1. The users are those who go, or
// whose accounts end.
int JudgeAdministrators(const std::vector<std::string> &going, Place caller = Here());

// ---- The home folders of local users ----
inline constexpr unsigned kMountedByUsers = FS_FILTER_ISO9660 | FS_FILTER_UDF | FS_FILTER_CIFS;
std::string HomeOf(std::string_view name);
bool HomesAreOn();
// Their share keeps them, also while homes are off. They stay where they are as long as this is there.
class HomesFolder {
 public:
  HomesFolder();
  bool IsAway() const { return isAway_; }  // its disk isn't there now, it is locked, or it moves
  const Fd &Folder() const { return folder_; }
  const std::string &Path() const { return path_; }

 private:
  const HomesLock lock_{0};
  std::string path_;
  Fd folder_;  // nothing: there is none, or it is away
  bool isAway_ = true;
};
// A home may be root's link to a folder on another volume. Nothing with errno: ENOENT or ENOTDIR where there is none.
Fd OpenHome(const HomesFolder &homes, const std::string &name);
bool IsHomeAway(const HomesFolder &homes, const std::string &name);
bool CanMoveHome(const HomesFolder &homes, const char *oldName,
                 const char *name);      // not into the folder of somebody else
void WaitForHomes();                     // while they are switched on or off; a move to another volume may take hours
void UnmountFromHome(const char *name);  // what users have mounted there is known by its path
inline constexpr char kDeletedHome[] = "@del_users_home_";
void RemoveDeletedHomes();

// ---- A user who gets another number ----
struct NewNumber {
  uid_t old, now;
  bool operator==(const NewNumber &) const = default;
};
// Gives him what has his old one in his home, and his preferences. That may take long: callers have no locks. 0; -1, recorded.
int GiveBelongings(const NewNumber &number, Place caller = Here());
// Until then it is noted, also when he gets yet another one meanwhile. The home itself is given last, and tells that all is
// done.
inline constexpr char kNewOwner[] = "new owner";
int ForgetGivenHomes(Chores &chores);
void GiveLeftHomes();  // in a process of its own, where that was cut off

// ---- Users who are connected to shared folders ----
struct ConnectedUser {
  std::string name;
  uid_t uid;
};
// Those of them who are deleted, whose accounts end or who get another number can't go on with what they have open.
class ConnectionsToEnd {
 public:
  explicit ConnectionsToEnd(
      std::vector<ConnectedUser> users);  // before that: another process goes on if this one is killed
  void End();                             // after it

 private:
  std::vector<ConnectedUser> users_;
  LastWill will_;
};

// ---- What programs beside this library keep of accounts ----
// Notes what becomes of the accounts of the backup server that some users have by their names. No password: it stays, also
// while the user's account has ended or is locked.
void FollowInBackups(const std::string &oldName, const std::string &name, const char *password, USER_DB *db,
                     Chores &chores);
// The same for those whose last day has passed since their last change, or whom other programs have locked.
void ShutEndedOutOfBackups(USER_DB *db, Chores &chores);
int SetBackupAccounts(Chores &chores);
int SetVpnPrivileges(Chores &chores);
bool HasVpn();
void ReloadVpn();
inline constexpr int kAccountsChanged = 0x2F;  // for the daemon of system events

bool IsSystemAccount(unsigned uid);  // of a service, which no list has
// As TEBOUserDbGet without a password. Somebody who can't log in is listed all the same: as one whose account has ended.
int ListedUser(USER_DB *db, const char *nameUpper, TEBOUSER **user);

// Fills a record with what the name service gave.
int UserOfEntry(const passwd &entry, TEBOUSER **user);

// A list of accounts, between commas, with those replaced whose names in upper case are keys: an empty text removes them.
// Adds how many to *replaced.
std::string ReplaceAccounts(std::string_view list, PTLIBSZHASH replacements, int *replaced);

// Adds the files of the groups with such members replaced, where there are any. 0, or -1 recorded.
int AddGroupFiles(std::vector<NewText> &texts, PTLIBSZHASH replacements, Place caller = Here());

// Gives administrators a shell and takes it from all others, by what the groups say now: for callers that have an
// AccountsLock. Nothing else of their accounts changes. 0, or -1 recorded.
int RightShells();
// The same where plug-ins hear of it, as TEBOUserSet tells them.
int SetShells(const std::vector<TEBOUSER *> &users);

// Accounts that can't be deleted, renamed or given another uid.
bool IsReservedUid(unsigned uid);

// A password as the files have it: what crypt() made, and Samba's two.
struct StoredPassword {
  std::string hash, lm, nt;
};
// With a salt of its own. This takes its time: a caller that makes many accounts calls it before it locks them.
// Nothing, recorded, when the password can't be used.
std::optional<StoredPassword> HashPassword(const char *password, Place caller = Here());

// What looks like a hash: "$method$...$hash", or the 13 characters of the oldest method. One that is locked has a "!" before
// it.
bool IsCryptHash(std::string_view text);
// Not "!" alone: such an account never had a password here, and may well have one for Samba.
bool IsLockedHash(std::string_view text);
// Whether crypt() can have made it: a pass phrase may well look like a hash.
bool IsMadeByCrypt(std::string_view text);
// Whether the szPasswd of a changed user is a stored password: it keeps the one that there is, also when somebody has set
// another since the caller read it.
bool KeepsPassword(const char *given, const char *stored);

inline constexpr char kAdminShell[] = "/bin/sh", kNoLogin[] = "/sbin/nologin";
// A caller's record with all that is stored of a user: an empty shell would be /bin/sh, and without a home there is none. A
// changed account keeps its shell. A new one is no administrator's: nobody of its name stays in a group.
class WholeUser {
 public:
  explicit WholeUser(const TEBOUSER &given, const passwd *old = nullptr);
  WholeUser(const WholeUser &) = delete;
  WholeUser &operator=(const WholeUser &) = delete;
  TEBOUSER record;

 private:
  std::string home_;
};

// A line of /etc/shadow; negative numbers leave their fields empty.
std::string ShadowLine(const char *name, const spwd &entry);

// The lines of one user. The hash never reaches a cache: those are read by everybody.
struct UserLines {
  std::string passwd, conf, shadow, cachedShadow, smb;
  // The one that the file has when the line is written: Samba's programs may have set another since it was read.
  bool keepsSmbPassword = false;
};
// With a password of today, or with the one that it has. Nothing, recorded, when a text can't be stored.
std::optional<UserLines> LinesWithNewPassword(const TEBOUSER &user, spwd entry, const StoredPassword &password,
                                              Place caller = Here());
std::optional<UserLines> LinesWithOldPassword(const TEBOUSER &user, const spwd &entry, const std::string &oldSmb,
                                              Place caller = Here());
// Whether the library shuts an account out of Samba: it is locked, has no password, or its last day is over.
bool IsShutOutOfSamba(std::string_view hash, const char *nt, int32_t expire);
// Samba's own lines say who is shut out now, and nothing of last days: those it learns from PAM's rules for accounts. 0, or
// -1 recorded.
int EndAccountsForSamba(std::string_view shadow, Place caller = Here());

// Puts a user in the place of an old one; either may be NULL. 0, or -1 and nothing has changed.
int StoreUser(USER_DB *db, USER_SECRET_DB *secrets, const passwd *old, const TEBOUSER *user, const UserLines &lines,
              Place caller = Here());

// The shadow entry of an account with its hash: the one to be written, or that of the file. Without a hash the account would
// lose its password. Its texts may lie in the buffer.
Heap<spwd> ShadowToChange(USER_DB *db, USER_SECRET_DB *secrets, const char *nameUpper, const char *name,
                          Heap<char> &texts);

// TEBOUserDbInsert and TEBOUserDbUpdate with the hash of the user's szPasswd; NULL: it is made now, where that is needed.
int InsertUser(USER_DB *db, USER_SECRET_DB *secrets, const TEBOUSER *user, const StoredPassword *hashed);
int UpdateUser(USER_DB *db, USER_SECRET_DB *secrets, const char *oldNameUpper, const TEBOUSER *user,
               const StoredPassword *hashed);
// Sets a password that was hashed elsewhere.
int ImportPassword(USER_DB *db, USER_SECRET_DB *secrets, const char *nameUpper, const TEBOUSER *user,
                   const StoredPassword &password);

// Behind a line of the SMB password file that keeps the password which stands there.
inline constexpr char kKeepsPassword = '=';

// A program that lists Samba's accounts may hold the file for long: who is to change it waits before the locks that lookups need.
void WaitForSamba();

// Changes of the SMB password file, which Samba's programs write in place: nobody may replace it. It is locked for them
// until the object's end.
class SmbPasswdChange {
 public:
  // The old text of /etc/shadow tells which accounts were locked, or had ended.
  SmbPasswdChange(const LineChanges &changes, std::string_view shadow, PTLIBCBDB cache, Place caller = Here());
  explicit operator bool() const { return ready_; }        // false: recorded
  bool IsCacheCurrent() const { return isCacheCurrent_; }  // nobody has changed the file since the cache was read
  std::vector<Patch> patches;

 private:
  void FindLines();
  bool Plan(const LineChanges &changes, std::string_view shadow);
  std::optional<off_t> FreeLine(size_t length);

  Fd file_;
  std::string text_;
  std::unordered_map<std::string, std::vector<size_t>> lines_;  // where the lines of an account begin
  std::unordered_map<size_t, std::vector<size_t>> blanks_;      // and those of a length that say nothing
  bool ready_ = false, isCacheCurrent_ = false;
};
