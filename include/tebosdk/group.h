/* Groups of users. */
#ifndef TEBOSDK_GROUP_H
#define TEBOSDK_GROUP_H

#include <stddef.h>
#include <stdint.h>
#include <tebocore.h>
#include <tebosdk/api.h>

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
/* The next group of these AUTH_ types; without all, no system groups. -1 and 0xB500 behind the last one. */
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
