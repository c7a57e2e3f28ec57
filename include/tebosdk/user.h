/* User accounts. */
#ifndef TEBOSDK_USER_H
#define TEBOSDK_USER_H

#include <pwd.h>
#include <shadow.h>
#include <stddef.h>
#include <stdint.h>
#include <tebocore.h>
#include <tebosdk/api.h>

/* Where an account lives, as bits that can be joined to a mask. */
enum { AUTH_LOCAL = 1, AUTH_DOMAIN = 2, AUTH_DOMAIN_USED = 4, AUTH_LDAP = 8, AUTH_ALL = 0x0B };

/* A user account in one block of memory. No text is NULL. */
typedef struct TEBOUSER {
  char *szName;
  char *szPasswd;
  uint32_t uid, gid; /* UINT32_MAX when unknown */
  char *szRealName;  /* a description */
  char *szHomeDir;
  char *szShell;
  int32_t expire;          /* the last day of the account, in days since 1970; negative: it has none */
  int32_t fNoChangePasswd; /* 1 when the user may not change the password */
  char *szMisc;
  uint32_t authType; /* where the account lives, which its name tells: user, DOMAIN\user or user@suffix */
  uint32_t cbAlloc;  /* size of the block */
} TEBOUSER;

TEBO_API_BEGIN

/* Builds a record. *user is NULL or an earlier record, which is filled anew and may move; none of the texts may point
 * into it. Texts but the name may be NULL. 0; -1 and *user is still valid. */
int TEBOUserAlloc(TEBOUSER **user, const char *name, const char *password, uint32_t uid, uint32_t gid,
                  const char *realName, const char *homeDir, const char *shell, int32_t expire,
                  int32_t noChangePassword, const char *misc);

/* The same as free(). */
void TEBOUserFree(TEBOUSER *user);

/* Which AUTH_ type an account name has; 0 for NULL. */
int TEBOGetAuthType(const char *name);

/* ---- Lookups. Each fills a record: *user is NULL or an earlier one. szPasswd is the password's hash, for root only.
 *      Local names are found in any case. 0 or -1, where nothing else is said. They take the class LOCK_USER, or ask the
 *      server of a domain or directory: callers that hold LOCK_SHARE alone leave it before ---- */

int TEBOUserGet(const char *name, TEBOUSER **user);       /* any name */
int TEBOUserGetLocal(const char *name, TEBOUSER **user);  /* a local user only */
int TEBOUserGetNss(const char *name, TEBOUSER **user);    /* whom the system's name service knows */
int TEBOUserGetByUID(uint32_t uid, TEBOUSER **user);      /* a local user, or else whom the name service knows */
int TEBOUserGetLocalByUID(uint32_t uid, TEBOUSER **user); /* a local user only */
int TEBOUserGetUGID(const char *name, uint32_t *uid, uint32_t *gid); /* one of the places may be NULL */
/* The name as it is stored. */
int TLIBUserRealNameGet(const char *name, char *realName, size_t size);
int TEBOUserCheckExpired(const char *name); /* 1 when the account has ended, 0 when not, or -1 */
/* The folder of the user's preferences, made when it is missing. */
int TEBOUserPreferenceDirGet(const char *name, char *path, int size);
/* Completes the name somebody logs in with, or newName itself where name is NULL: 1 when newName holds the full name of a
 * directory's or a domain's user; 0 when it stays as it is; -1 when nobody has such a name. */
int TEBOUserLoginNameConvert(const char *name, char *newName, size_t size);

/* ---- Lists, of the AUTH_ types in a mask. Without system accounts; directory and local users come in the order of their
 *      names in upper case, then the users of the domain. domain is NULL for the machine's own ---- */

typedef struct UG_ENUM_OPTION {
  uint32_t authType;
  char *szDomain;
  char *szPattern; /* names that begin with it (fPrefix 1) or have it in them; NULL: all */
  int fPrefix;
  int fIgnoreCase; /* the pattern is in upper case */
  int offset;      /* the first match that the callback gets */
  int limit;       /* how many it gets; -1: all */
} UG_ENUM_OPTION;

/* Gets a record that is valid during the call, and its place in the page. Of a domain's user it has the name only. Below
 * 0: stop with a failure. */
typedef int (*TEBOUSER_VISIT)(TEBOUSER *user, int index, void *argument);

int TEBOUGNameMatch(UG_ENUM_OPTION *option, const char *name); /* 1 or 0 */

/* All of these give the number of matching users, also of those outside the page, or -1. */
int TEBOUserCoreEnum(UG_ENUM_OPTION *option, TEBOUSER_VISIT visit, void *argument);
int TLIBUserInfoEnum(uint32_t authType, const char *domain, int start, int limit, TEBOUSER_VISIT visit, void *argument);
int TLIBUserInfoEnumByPrefix(uint32_t authType, const char *domain, int start, int limit, const char *prefix,
                             int ignoreCase, TEBOUSER_VISIT visit, void *argument);
int TLIBUserInfoEnumBySubstr(uint32_t authType, const char *domain, int start, int limit, const char *text,
                             int ignoreCase, TEBOUSER_VISIT visit, void *argument);
/* These append the names to a list. */
int TLIBUserEnum(PTLIBSZLIST *names, uint32_t authType, const char *domain);
int TLIBUserEnumByPrefix(PTLIBSZLIST *names, uint32_t authType, const char *domain, const char *prefix, int ignoreCase);
int TLIBUserEnumBySubstr(PTLIBSZLIST *names, uint32_t authType, const char *domain, const char *text, int ignoreCase);
int TEBOUserEnum(PTLIBSZLIST *names, uint32_t authType);
int TEBOUserEnumByPrefix(PTLIBSZLIST *names, uint32_t authType, const char *prefix, int ignoreCase);
int TEBOUserEnumBySubstr(PTLIBSZLIST *names, uint32_t authType, const char *text, int ignoreCase);

/* 1 when an account with this last day has ended, by the machine's own time zone; else 0. */
int TEBOUserIsExpired(int32_t expire);
/* 1 when a text can be a user's name: up to 64 letters, digits, "_", "-", "." and blanks; else 0. The file
 * server lets nobody in whose name has over 50 Chinese letters. */
int TLIBUserNameIsValid(const char *name);
/* 1 when a text has the form of a stored password, by its method; else 0. Others, such as "$y$", are neither. */
int TEBOUserIsPasswordMd5Encrypted(const char *password);
int TEBOUserIsPasswordSha512Encrypted(const char *password);
/* The stored SMB passwords of a local user, for root: 32 characters each. 0 or -1. */
enum { MAX_SMBPASSWD_LEN = 33 };
int TLIBUserSmbPasswdGet(const char *name, char *lm, size_t lmSize, char *nt, size_t ntSize);
/* Whether the model has a guest account. */
int TLIBUserCheckGuestSupport(void);

/* ---- Changes of local users, in batches. Each item succeeds or fails by itself: *results, which the caller has made with
 *      TLIBCMResultAlloc, gets its code, 0 when it is done. Plug-ins hear of them as "user_set" and "user_delete" ---- */

/* Creates the users whose old name is NULL, and changes the others, also their names. A new user's szPasswd is the password
 * itself; the hash that a lookup gave keeps the old one, and NULL is no password: such a user can't log in over SMB. A uid
 * or gid of UINT32_MAX is chosen, and stands in the record then. Whose account ends, or who gets another uid, is cut off from
 * shared folders. 0 when all went well, or -1. */
int TEBOUserSet(char **oldNames, TEBOUSER **users, int count, PTLIBCMRESULT *results);
int TEBOUserSetOne(const char *oldName, TEBOUSER *user, PTLIBCMRESULT *results);
/* Deletes users with everything that belongs to them. 0 when at least one is gone, or -1. */
int TEBOUserDelete(char **names, int count, PTLIBCMRESULT *results);
/* Sets stored passwords that were made elsewhere: the hash of crypt(), and both fields of the SMB passwords, 32 characters
 * each. 0 when at least one user has his, or -1. */
int TLIBUserImportPasswd(TEBOUSER **users, char **hashes, char **lm, char **nt, int count);

/* A new list of the shares that a user may use, or may write to. "home" stands for his own folder, which is made when it is
 * missing; the share with the homes of all is left out unless it is asked for. NULL on failure. Not for callers that hold
 * LOCK_SHARE alone: it looks up users and groups. */
PTLIBSZLIST TEBOUserGetValidShare(const char *name, int sort, int writableOnly, int withHomes);

/* ---- Where accounts stand by their names. The replacements are accounts in upper case (groups with an "@" before them)
 *      with their new names, or "" for those that are gone. Callers hold the classes LOCK_USER, LOCK_GROUP and LOCK_SHARE
 *      exclusive. 0 or -1 ---- */

/* Rewrites a list with commas into *text, a heap buffer of *size bytes that may grow (NULL at first). How many entries
 * were replaced or removed, or -1. */
int TLIBUGListReplace(const char *list, PTLIBSZHASH replacements, char **text, int *size);
int TEBOUserModifyGroup(PTLIBSZHASH replacements);   /* the members of all groups */
int TEBOUserModifySmbConf(PTLIBSZHASH replacements); /* the lists of all shares, and the file server's configuration */

/* ---- The user database: caches below /tmp that mirror /etc/passwd, /etc/shadow, /etc/tebouser.conf and the SMB
 *      passwords. Names are given in upper case (TLIBCUnicodeUTF8StrUpper). Callers hold the LOCK_USER class, shared to
 *      read and exclusive to change; changes reach the account files, all or none, with TEBOUserDbDump ---- */

typedef struct USER_DB {
  PTLIBCBDB name, uid, misc, shadow;
  struct ACCOUNT_CHANGES *changes;
} USER_DB;
typedef struct USER_SECRET_DB {
  PTLIBCBDB smb, shadow; /* the lines of the SMB passwords, and those of /etc/shadow with their hashes */
  struct ACCOUNT_CHANGES *changes;
} USER_SECRET_DB;

/* The paths of the caches; the last one is NULL. */
extern const char *const rgszUserDbPrefix[];
extern const char *const rgszUserSecretDbPrefix[];

/* Opens the caches, and builds them anew when an account file has changed. NULL on failure. */
USER_DB *TEBOUserDbOpen(void);
USER_SECRET_DB *TEBOUserSecretDbOpen(void); /* needs root's rights */
void TEBOUserDbClose(USER_DB *db);
void TEBOUserSecretDbClose(USER_SECRET_DB *db);

/* Opens the caches whose paths end in a suffix, which may be NULL, with the flags of TLIBCBdbOpen, and closes what *db
 * held. These, like the five pairs below, give 0 or -1. */
int TEBOUserDbOpenFromFiles(USER_DB **db, int flags, const char *suffix);
int TEBOUserSecretDbOpenFromFiles(USER_SECRET_DB **db, int flags, const char *suffix);
int TEBOUserDbBuild(USER_DB *db); /* fills empty caches from the account files */
int TEBOUserSecretDbBuild(USER_SECRET_DB *db);
int TEBOUserDbRebuild(void);
int TEBOUserSecretDbRebuild(void);
int TEBOUserDbCheckAndRebuild(USER_DB **db);
int TEBOUserSecretDbCheckAndRebuild(USER_SECRET_DB **db);
int TEBOUserDbSyncTimeSet(USER_DB *db); /* what the caches hold is what the account files say by now */
int TEBOUserSecretDbSyncTimeSet(USER_SECRET_DB *db);

/* 1 when there is such a user, whose name as it is stored is copied unless realName is NULL; else 0. */
int TEBOUserDbCheckExist(USER_DB *db, const char *nameUpper, char *realName, size_t size);
/* Reads a user into a new record, in place of what *user held. The password hash only for root. 0 or -1. */
int TEBOUserDbGet(USER_DB *db, const char *nameUpper, TEBOUSER **user, int withPassword);
/* The next user of these AUTH_ types; without all, no system accounts. -1 and kErrNoMoreRecords behind the last one. */
int TEBOUserDbGetByCursor(USER_DB *db, TEBOUSER **user, uint32_t authType, int all);

/* Adds a local user; its szPasswd is the password itself. 0 or -1. */
int TEBOUserDbInsert(USER_DB *db, USER_SECRET_DB *secrets, TEBOUSER *user);
/* Replaces a user, also its name. The stored hash as szPasswd keeps the password. 0; -1 and nothing has changed. */
int TEBOUserDbUpdate(USER_DB *db, USER_SECRET_DB *secrets, const char *oldNameUpper, TEBOUSER *user);
int TEBOUserDbDelete(USER_DB *db, USER_SECRET_DB *secrets, const char *nameUpper);
int TEBOUserDbGetFreeUid(USER_DB *db, uint32_t *uid);
/* Writes the changes made through these handles to the account files, and new names to the members of the groups: then the
 * caller holds LOCK_GROUP exclusively, too. 0; -1 and the files are as they were. */
int TEBOUserDbDump(USER_DB *db, USER_SECRET_DB *secrets);
int TEBOUserDbClearPassword(PTLIBCBDB shadow); /* leaves no hash in a cache of shadow lines */
/* Stores a line of /etc/shadow without its hash: 1; 0 when it is malformed; or -1. */
int TEBOUserDbInsertShadow(PTLIBCBDB shadow, const char *key, int keyLength, const char *line, int lineLength,
                           void *unused);

/* The parts of account lines in one block, released with free(); NULL on failure. */
typedef struct SMBPASSWD_ENTRY {
  char *name;
  uint32_t uid;
  char *lm, *nt, *flags, *lastChange;
} SMBPASSWD_ENTRY;
struct passwd *TEBOUserUnpackPasswd(const char *line);
struct spwd *TEBOUserUnpackShadow(const char *line);
SMBPASSWD_ENTRY *TEBOUserUnpackSmbPasswd(const char *line);

/* The system's shadow entry of a name, for root; NULL when there is none. reuse is NULL or an earlier result, and
 * *buffer, NULL at first, holds its texts: both are released with free(). */
struct spwd *TEBOUserSpwdGet(const char *name, struct spwd *reuse, char **buffer);

/* ---- Windows' identifiers of users, "S-1-5-21-...". 0 or -1 ---- */

int TEBOUserSidGetByUid(uint32_t uid, char *sid, size_t size);
int TEBOUserUidGetBySid(const char *sid, uint32_t *uid);

/* ---- Which applications users may use, wherever they are; tebosdk/apppriv.h knows rules for addresses, groups and
 *      everybody. "admin" may use all and "guest" none, and neither is listed. Lists that a function gives are new ones, or
 *      NULL on failure ---- */

PTLIBSZLIST TLIBUserPrivilegeGet(const char *user); /* the applications; NULL also for "admin" and "guest" */
PTLIBSZLIST TLIBUserPrivilegeGetDefault(void);      /* those that a new user gets */
int TLIBUserPrivilegeHas(const char *user, const char *app);
int TLIBUserPrivilegeExist(
    const char *user); /* whether he has rules of his own, not only his groups' and everybody's */

/* Allows users the applications of their lists, and denies the others that they have rules for. Without a list (NULL) a
 * user has no rules of his own any more. 0 or -1. */
int TLIBUserPrivilegeSet(char *const *names, const PTLIBSZLIST *apps, int count);
int TLIBUserPrivilegeSetOne(const char *name, PTLIBSZLIST apps);
/* Allows and denies single applications; lists, and one of the arrays, may be NULL. 0; -1 when one of them failed, and the
 * others are changed all the same. */
int TLIBUserPrivilegeModify(char *const *names, const PTLIBSZLIST *allow, const PTLIBSZLIST *deny, int count);
int TLIBUserPrivilegeModifyOne(const char *name, PTLIBSZLIST allow, PTLIBSZLIST deny);
int TLIBUserPrivilegeAddOne(const char *name, const char *app);
int TLIBUserPrivilegeDelOne(const char *name, const char *app);
PTLIBSZLIST TLIBUserPrivilegeConvertOld(int bits); /* the applications that old settings had as bits */

/* Appends the users who may use an application (has 1) or may not (0); app NULL: any application. The second one appends a
 * page, of those whose names have a text in them unless that is NULL, and gives the number of all, or -1. */
int TLIBUserEnumByPrivilege(PTLIBSZLIST *names, const char *app, uint32_t authType, int has); /* 0 or -1 */
int TEBOUserAppPrivilegePagingEnum(PTLIBSZLIST *names, int start, int limit, uint32_t authType, const char *app,
                                   int has, const char *search, const char *domain);

/* ---- Services for the administration ---- */

int TEBOUserTotalNum(uint32_t authType);      /* how many users of these AUTH_ types there are, or -1 */
int TLIBUserNumRemained(void);                /* how many more local users the model allows; -1 on failure */
int TEBOUserIsReservedLocalUid(uint32_t uid); /* 1 for the uids of system accounts, else 0 */

/* Fills a list anew with the names of all administrators of these AUTH_ types. How many they are, or -1. */
int TLIBUserAdminListGet(uint32_t authType, PTLIBSZLIST *admins);
int UserAdminListAppend(uint32_t kind, PTLIBSZLIST *admins); /* adds those of one type. 0 or -1 */
/* Gives local administrators the shell /bin/sh, and others who have it /sbin/nologin. 0 or -1. */
int TLIBUserRefreshShells(void);

/* The last day of an account as a date, "2024/2/29"; "" when there is none. 0 or -1. */
int TEBOUserExpiredDateFill(TEBOUSER *user, const char *date);
int TEBOUserExpiredDateGet(const TEBOUSER *user, char *date, int size);

/* What new passwords must have. 0 or -1. */
int TLIBUserPasswordRuleSet(int enable, int excludeUserName, int minLengthEnable, int numeric, int mixedCase,
                            int specialChar, int minLength);

/* 1 when the user's quota on a path's volume has room for as many bytes more, also where there is none; else 0. */
int TEBOUserQuotaIsEnough(uint32_t uid, const char *path, uint64_t size);

TEBO_API_END
#endif
