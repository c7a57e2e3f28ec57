/* Groups of users. */
#ifndef TEBOSDK_GROUP_H
#define TEBOSDK_GROUP_H

#include <stddef.h>
#include <stdint.h>
#include <tebocore.h>
#include <tebosdk/api.h>
#include <tebosdk/user.h>

/* A group in one block of memory. */
typedef struct TEBOGROUP {
  char *szName;
  uint32_t gid;      /* UINT32_MAX when unknown */
  char **rgszMember; /* the last one is NULL */
  uint32_t authType; /* AUTH_... of tebosdk/user.h, which its name tells */
  uint32_t cbAlloc;  /* size of the block */
} TEBOGROUP;

TEBO_API_BEGIN

/* Builds a record. *group is NULL or an earlier record, which is filled anew and may move; no text may point into it.
 * Members end with NULL; empty ones and "nobody" are left out. 0 or -1. */
int TEBOGroupAlloc(TEBOGROUP **group, const char *name, uint32_t gid, const char *const *members);
void TEBOGroupFree(TEBOGROUP *group); /* the same as free() */

/* 1 when a text can be a group's name: up to 32 letters, digits, "_", "-", "." and blanks; else 0. */
int TLIBGroupNameIsValid(const char *name);
/* 1 for the gids of system groups. */
int TEBOGroupIsReservedLocalGid(uint32_t gid);

/* ---- Lookups. Each fills a record: *group is NULL or an earlier one. Local names are found in any case. 0 or -1 ---- */

int TEBOGroupGet(const char *name, TEBOGROUP **group);       /* any name */
int TEBOGroupGetLocal(const char *name, TEBOGROUP **group);  /* a local group only */
int TEBOGroupGetByGID(uint32_t gid, TEBOGROUP **group);      /* a local group, or else one of the name service */
int TEBOGroupGetLocalByGID(uint32_t gid, TEBOGROUP **group); /* a local group only */
int TEBOGroupGetGID(const char *name, uint32_t *gid);
int TLIBGroupRealNameGet(const char *name, char *realName, size_t size); /* the name as it is stored */
/* Windows security identifiers. */
int TEBOGroupSidGetByGid(uint32_t gid, char *sid, size_t size);
int TEBOGroupGidGetBySid(const char *sid, uint32_t *gid);
/* The folder of the group's preferences, made when it is missing. */
int TEBOGroupPreferenceDirGet(const char *name, char *path, int size);

/* ---- Lists, of the AUTH_ types in a mask; UG_ENUM_OPTION and the order are those of users. Without system groups but for
 *      "users", "administrators" and "http". All give the number of matching groups, or -1 ---- */

/* Gets a record that is valid during the call, and its place in the page. Of a domain's group it has the name only. Below
 * 0: stop with a failure. */
typedef int (*TEBOGROUP_VISIT)(TEBOGROUP *group, int index, void *argument);

int TEBOGroupCoreEnum(UG_ENUM_OPTION *option, TEBOGROUP_VISIT visit, void *argument);
int TLIBGroupInfoEnumBySubstr(uint32_t authType, const char *domain, int start, int limit, const char *text,
                              int ignoreCase, TEBOGROUP_VISIT visit, void *argument);
int TEBOGroupTotalNum(uint32_t authType);
/* These append the names to a list. */
int TLIBGroupEnum(PTLIBSZLIST *names, uint32_t authType, const char *domain);
int TLIBGroupEnumByPrefix(PTLIBSZLIST *names, uint32_t authType, const char *domain, const char *prefix,
                          int ignoreCase);
int TLIBGroupEnumBySubstr(PTLIBSZLIST *names, uint32_t authType, const char *domain, const char *text, int ignoreCase);
int TEBOGroupEnum(PTLIBSZLIST *names, uint32_t authType);
int TEBOGroupEnumByPrefix(PTLIBSZLIST *names, uint32_t authType, const char *prefix, int ignoreCase);
int TEBOGroupEnumBySubstr(PTLIBSZLIST *names, uint32_t authType, const char *text, int ignoreCase);

/* ---- Members ---- */

/* Appends the names of a group's members to a list: of "users" all local users, of DOMAIN\domain users all of the domain.
 * 0 or -1. */
int TEBOGroupListMember(const char *name, PTLIBSZLIST *members);
/* The groups of a user, also the primary one, in a new hash: names and their gids for keyMode 1, else gids and their
 * names; upper: the names in upper case. NULL on failure, as below. */
PTLIBSZHASH TLIBGroupInfoHashGet(const char *userName, int keyMode, int upper);
/* The same as a new list: of the gids for 0, of the names for 1. */
PTLIBSZLIST TLIBGroupInfoListGet(const char *userName, int names);

/* ---- Changes, between the stages of the plug-ins of "group_set" and "group_delete". Other accounts, shares and rights
 *      follow ---- */

/* Adds a group, or puts it in the place of the one of the old name. A gid of UINT32_MAX becomes a free one, or the old
 * group's. Only local users become members. 0 or -1. */
int TEBOGroupSet(const char *oldName, TEBOGROUP *group);
/* Deletes groups, their preferences and what they were allowed. 0 when one is deleted with all that; or -1. */
int TEBOGroupDelete(const char *const *names, int count);
/* Reads the description into *description, a heap buffer of *size bytes that may grow (NULL and 0 at first). Its length,
 * or -1. */
ssize_t TEBOGroupDescGet(const char *name, char **description, size_t *size);
int TEBOGroupDescSet(const char *name, const char *description); /* NULL or "": none. 0 or -1 */
/* Members of the mail system's group: 1 adds the new one, 2 puts it in the place of the old one, 3 removes that. 0 or -1. */
int TEBOSmmspGroupSet(const char *oldMember, const char *newMember, int operation);
/* Renames a group in a list of accounts with commas, where groups have an "@" before them. 1 and a new heap text; 0 and the
 * list itself when it isn't there; or -1. *newList is NULL before. */
int ReplaceGrpInString(const char *list, char **newList, const char *oldGroup, const char *newGroup);

/* ---- Administrators: the local user "admin" and the members of the local group "administrators" (gid 101), the users and
 *      groups of the domain that Samba's setting "admin users" names, the members of the directory's group
 *      "administrators", and whom a central management adds. 1 yes, 0 no, -1 could not be found out ---- */

/* What a domain or a directory has said counts for an hour, unless refresh is 1. */
int TLIBGroupIsAdminGroupMem(const char *user, int refresh);
int TLIBGroupIsAdminGroupMemByUid(uint32_t uid, int refresh);
int TEBOGroupIsAdminGroup(const char *name); /* whether its members are administrators */
int TEBOGroupIsAdminGroupByGid(uint32_t gid);
int TEBOGroupTotalValidLocalAdmin(void); /* how many members of "administrators" have accounts that haven't ended */
/* Fills two lists anew with the names in "admin users". 0 or -1. */
int TEBOGroupDomainAdminListGet(PTLIBSZLIST *groups, PTLIBSZLIST *users);
/* Sets "admin users" to the domain's groups of administrators, or to nobody outside a domain. 0 or -1. */
int TEBOGroupAddDomainAdminGroup(void);

/* Administrators that a management of the given category adds. Arrays of ids end with 0. The first function gives heap
 * arrays, in place of those that were there; each place may be NULL. 1; 0 when there is no such setting; or -1. */
int TLIBGroupExtraAdminGet(const char *category, uint32_t **localUid, uint32_t **localGid, uint32_t **directoryUid,
                           uint32_t **directoryGid);
int TLIBGroupExtraAdminSet(const char *category, const uint32_t *localUid, const uint32_t *localGid,
                           const uint32_t *directoryUid, const uint32_t *directoryGid); /* 0 or -1 */
/* Appends the names of those whom the central management "KRL" adds, local ones or others; a list may be NULL. 1; 0 when
 * there are none; or -1. */
int TLIBGroupKrlAdminGetNames(int local, PTLIBSZLIST *users, PTLIBSZLIST *groups, int realNames);

/* ---- The group database: caches below /tmp that mirror /etc/group and /etc/group_desc. Names are given in upper case
 *      (TLIBCUnicodeUTF8StrUpper). Callers hold the LOCK_GROUP class, shared to read and exclusive to change; changes
 *      reach the files, both or none, with TEBOGroupDbDump ---- */

typedef struct GROUP_DB {
  PTLIBCBDB name, gid, description;
  struct ACCOUNT_CHANGES *changes;
} GROUP_DB;

extern const char *const rgszGroupDbPrefix[]; /* the paths of the caches; the last one is NULL */

GROUP_DB *TEBOGroupDbOpen(void); /* builds them anew when a file has changed; NULL on failure */
void TEBOGroupDbClose(GROUP_DB *db);
/* Opens the caches whose paths end in a suffix, which may be NULL, with the flags of TLIBCBdbOpen, and closes what *db
 * held. 0 or -1, as all below. */
int TEBOGroupDbOpenFromFiles(GROUP_DB **db, int flags, const char *suffix);
int TEBOGroupDbBuild(GROUP_DB *db); /* fills empty caches */
int TEBOGroupDbRebuild(void);
int TEBOGroupDbCheckAndRebuild(GROUP_DB **db);
int TEBOGroupDbSyncTimeSet(GROUP_DB *db);

/* 1 when there is such a group, whose name as it is stored is copied unless realName is NULL; else 0. */
int TEBOGroupDbCheckExist(GROUP_DB *db, const char *nameUpper, char *realName, size_t size);
/* Reads a group into a new record, in place of what *group held. 0 or -1. */
int TEBOGroupDbGet(GROUP_DB *db, const char *nameUpper, TEBOGROUP **group);
/* The next group of these AUTH_ types; without all, no system groups. -1 and kErrNoMoreRecords behind the last one. */
int TEBOGroupDbGetByCursor(GROUP_DB *db, TEBOGROUP **group, uint32_t authType, int all);
/* Adds a group, or changes the one of the old name, which keeps its description. 0; -1 and nothing has changed. */
int TEBOGroupDbSet(GROUP_DB *db, const char *oldNameUpper, const TEBOGROUP *group);
int TEBOGroupDbDelete(GROUP_DB *db, const char *nameUpper);
int TEBOGroupDbGetFreeGid(GROUP_DB *db, uint32_t *gid);
int TEBOGroupDbDump(GROUP_DB *db);

/* A new record of a line of /etc/group; NULL on failure. */
TEBOGROUP *TEBOGroupUnpack(const char *line);

TEBO_API_END
#endif
