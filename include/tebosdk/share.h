/* Shared folders: a folder on a volume each, with lists of who may use it. */
#ifndef TEBOSDK_SHARE_H
#define TEBOSDK_SHARE_H

#include <stddef.h>
#include <stdint.h>
#include <sys/types.h>
#include <tebocore.h>
#include <tebosdk/api.h>
#include <tebosdk/copy.h>

/* What a share is, as bits. */
enum {
  SHARE_LOCKED = 0x1,    /* the clear view of an encrypted share is not mounted; only with SHARE_ENCRYPTED */
  SHARE_ENCRYPTED = 0x2, /* alone: it is mounted */
  SHARE_AUTO_DECRYPT = 0x4,
  SHARE_FORBIDDEN = 0x8, /* nobody may use it */
  SHARE_MEDIA_INDEX = 0x20,
  SHARE_FILE_INDEX = 0x40,
  SHARE_ACL = 0x80,
  SHARE_RECYCLE_BIN = 0x100,
  SHARE_RECYCLE_ADMIN_ONLY = 0x200,
  SHARE_HIDE_UNREADABLE = 0x400,
  SHARE_WINDOWS = 0x800,     /* the folder's access-control list has a say in who may use it */
  SHARE_SKIP_LISTS = 0x1000, /* with SHARE_ACL and SHARE_WINDOWS: it decides alone */
  SHARE_SNAPSHOTS = 0x2000,  /* users may look into snapshots */
  SHARE_READ_ONLY = 0x4000
};

/* Kinds of shares, as bits that can be joined to a mask. */
enum {
  SHARE_TYPE_INTERNAL = 1, /* on an internal volume, not encrypted */
  SHARE_TYPE_USB = 2,      /* a whole USB volume */
  SHARE_TYPE_SATA = 4,
  SHARE_TYPE_GLUSTER = 8,
  SHARE_TYPE_LOCKED = 0x100,  /* encrypted */
  SHARE_TYPE_UNLOCKED = 0x200 /* encrypted, too */
};

/* A share in one block of memory. In a record that a caller fills, the texts may lie anywhere or be NULL. */
typedef struct TEBOSHARE {
  const char *szName;
  const char *szComment;
  const char *szPath;
  /* Names joined with commas; that of a group follows an "@". */
  const char *szDeny, *szReadWrite, *szReadOnly;
  int32_t format;     /* always 2 */
  int32_t browseable; /* 0: lists of shares leave it out */
  int32_t ftpLimits;  /* for file transfer, as bits: 1 no lists, 2 no changes, 4 no downloads */
  uint32_t status;    /* SHARE_LOCKED, ... */
  uint32_t cbPacked;  /* length in the database */
  int32_t keyLength;  /* of an encrypted share, in bytes: 16 or 32 */
} TEBOSHARE;

TEBO_API_BEGIN

/* Unless a comment says otherwise a function returns 0 or -1. One that reads a share fills a record: *share is NULL or an
 * earlier one, which may move. */

/* A new record; NULL when a share can't be like that. */
TEBOSHARE *TEBOShareAlloc(const TEBOSHARE *values);
void TEBOShareFree(TEBOSHARE *share); /* the same as free() */

int TEBOShareGet(const char *name, TEBOSHARE **share); /* in any case */
int TLIBShareIsExist(const char *name, int *exists);
int TLIBShareIsAccessible(const char *name); /* 1 when it exists and is neither locked nor forbidden, else 0 */
int TLIBShareIsEqual(const TEBOSHARE *a, const TEBOSHARE *b); /* 1 when all their settings are equal, else 0 */

/* ---- Who may use a share. Functions that get a user's name without the groups look both up: they take the classes
 *      LOCK_USER and LOCK_GROUP, and may ask the server of a domain or directory. A caller that holds LOCK_SHARE reads the
 *      shares first, and asks when it has left the lock ---- */

enum { SHARE_PRIV_READ = 1, SHARE_PRIV_WRITE = 2, SHARE_PRIV_NONE = 4 };

int TEBOShareUserPrivGet(const char *user,
                         const TEBOSHARE *share); /* SHARE_PRIV_NONE also when it can't be found out */

/* The same in parts, of which 0 says that no list names the user. A local user's has the result only. */
typedef struct SHARE_PRIVILEGE {
  int32_t byName, byGroup, result;
} SHARE_PRIVILEGE;
int TEBOShareUGPrivGetLocal(const char *user, const TEBOSHARE *share, SHARE_PRIVILEGE *privilege);
/* For a user of a domain or directory and the names of his groups; one of them may be NULL. */
int TEBOShareUGPrivGet(const char *user, const TEBOSHARE *share, PTLIBSZLIST groups, SHARE_PRIVILEGE *privilege);

int BlSDKUserIsInList(const char *user,
                      const char *list); /* 1 when a list names a local user or a group of his, else 0 */
/* The same for groups that are the keys of a hash, in upper case. */
int TEBOShareUGIsInList(const char *name, PTLIBSZHASH groups, const char *list);

/* What a folder's access-control list allows a user or the caller: SHARE_PRIV_WRITE, SHARE_PRIV_NONE, or -1. */
int TLIBShareUserACLPrivGet(const char *user, const char *path);
int TLIBShareACLPrivGet(const char *path);
int TLIBShareIsOnlyAcl(const TEBOSHARE *share, int *onlyAcl); /* whether nothing else decides about the share */

/* ---- The share database. Callers hold the LOCK_SHARE class, shared to read and exclusive to change ---- */

typedef struct TEBOSHARE_DB {
  PTLIBCBDB shares;
} TEBOSHARE_DB;

/* To read only where the process may not act as root, or the file can't be written. NULL on failure, also when a crash has
 * emptied or cut /usr/tebo/etc/teboshare.db. Samba's configuration still has the shares then: under LOCK_SHARE, read its
 * sections but for the reserved ones (TLIBCFileGetSection, TLIBShareAllocFromConf; "homes$" is the share "homes"), delete the
 * file, open it, add each share (TEBOShareDBSet), and then call TEBOShareDBDump. */
TEBOSHARE_DB *TEBOShareDBOpen(void);
void TEBOShareDBClose(TEBOSHARE_DB *db);
int TEBOShareDBGet(TEBOSHARE_DB *db, const char *name, TEBOSHARE **share);
/* Adds a share, or puts it in the place of the one with the old name, and of one that has its new name already. -1: that
 * with the old name is still there, perhaps beside the new one. */
int TEBOShareDBSet(TEBOSHARE_DB *db, const char *oldName, const TEBOSHARE *share);
int TEBOShareDBDelete(TEBOSHARE_DB *db, const char *name);
/* 1 when there is such a share, whose name as it is stored is copied unless name is NULL; else 0. The key is the name in
 * upper case (TLIBCUnicodeUTF8StrUpper), its length without the NUL. */
int TEBOShareDBCheckExists(TEBOSHARE_DB *db, const char *key, int keyLength, char *name, size_t size);
int TEBOShareDBCursorGet(TEBOSHARE_DB *db,
                         TEBOSHARE **share); /* the next one; -1 and kErrNoMoreRecords behind the last */
/* The first share whose folder holds a path; type is 1. */
int TEBOShareDBGetByAttrStr(TEBOSHARE_DB *db, const char *path, int type, TEBOSHARE **share);
int TEBOShareGetByAttrStr(const char *path, int type, TEBOSHARE **share); /* the same, with lock and database */

void *TEBOShareDBPack(const TEBOSHARE *share); /* cbPacked bytes, released with free(); NULL on failure */
int TEBOShareDBUnpack(const void *packed, TEBOSHARE **share);

/* ---- Samba's configuration: /usr/tebo/etc/smb.conf. Its reserved sections "global", "home" and "printers" are changed in
 *      place; all others are the shares. Callers hold the LOCK_SHARE class exclusively ---- */

/* Writes the shares anew, after any change of the database and before its lock is left. Should the process be killed between
 * the two, the next one that reads shares does it. New connections follow it: a user who is denied while connected goes on,
 * also to write, until that connection ends. The share "homes", which has a meaning of its own for Samba, is
 * served as "homes$". */
int TEBOShareDBDump(TEBOSHARE_DB *db);
/* A new record of what a share's section says; NULL on failure. With check its lists keep only known users and
 * groups, for which it takes the classes LOCK_USER and LOCK_GROUP. */
TEBOSHARE *TLIBShareAllocFromConf(const char *name, PTLIBSZHASH section, int check);

int TEBOShareRSectionGet(const char *section, PTLIBSZHASH *pairs); /* adds to the hash; how many pairs it has, or -1 */
/* The value's length, up to a text that cuts it off unless that is NULL; 0 when absent; -1, also when it doesn't fit. */
int TEBOShareRSectionGetValue(const char *section, const char *key, const char *cut, char *value, int size);
int TEBOShareRSectionSet(const char *section, PTLIBSZHASH pairs);     /* 1 or -1 */
int TEBOShareRSectionRemove(const char *const *sections, int count);  /* how many were there, or -1 */
int ShareSectionTypeGet(const char *name);                            /* 1 for a reserved one, 0, or -1 */
int ShareParseSectionName(const char *line, char *name, size_t size); /* "[name]" */

/* Lists of names as Samba's sections have them. */
int RemoveSameUsers(char *list); /* in place: 1, 0 for an empty list, or -1 */
char *RemoveNobody(
    const char *list); /* without the frame "nobody,...,nobody" and without quotes; released with free() */
/* Those who exist, each once; NULL on failure; released with free(). Takes the classes LOCK_USER and LOCK_GROUP. */
char *TLIBShareGetValidUGList(const char *list);

/* ---- Lists. Each appends names to a list and gives their number, or -1 ---- */

enum { SHARE_TAKE = 0, SHARE_SKIP = 1, SHARE_STOP = 2, SHARE_ABORT = 3 };

typedef struct TEBOSHARE_FILTER {
  /* SHARE_TAKE, ...; SHARE_ABORT is a failure. It is called under LOCK_SHARE, and looks up no users or groups. */
  int (*choose)(const TEBOSHARE *share, void *argument);
  void *argument;
} TEBOSHARE_FILTER;

int TLIBShareEnum(PTLIBSZLIST *names, const TEBOSHARE_FILTER *filter);
int TEBOShareEnum(PTLIBSZLIST *names, int types); /* SHARE_TYPE_... */
int TEBOShareEnumByMntPath(PTLIBSZLIST *names, const char *mountPath);
int TEBOShareEnumByPrefix(PTLIBSZLIST *names, int types, const char *prefix, int ignoreCase);

/* ---- Names. 1 or 0 ---- */

int BlTLIBIsShareName(const char *name);           /* letters, digits, "_", "-", "." and blanks, up to 32 */
int TLIBShareIsShareName(const char *name);        /* also none that means something else */
int TLIBShareIsServiceShareName(const char *name); /* that of a share that belongs to a service of the system */
int IsEncryptionShareName(const char *name);       /* "@name@", the folder of what an encrypted share holds */

enum { SHARE_NAME_SERVICE = 1, SHARE_NAME_IRREGULAR = 2, SHARE_NAME_USB = 8, SHARE_NAME_SATA = 0x10 };
int ShareNameCheck(
    const char *name); /* SHARE_NAME_ bits, the USB one for every name of a model that lives on USB disks */

/* ---- Kinds. 1 or 0, also when it can't be found out ---- */

int TEBOShareDBEnumTypeMatched(const TEBOSHARE *share, int types); /* 0 when it is of one of the types, else -1 */
int BlShareIIsUsbSection(const char *name);
int BlShareIIsSATASection(const char *name);
int BlShareIsSDSection(const char *name); /* a card in a card reader */
int TLIBIsGlusterShare(const TEBOSHARE *share);
int TEBOShareIsInSharebin(const char *name);
int BlTLIBIsShareImageFs(const char *name);
int BlTLIBIsShareRemoteFs(const char *name);
int TEBOShareIsNormalStatus(uint32_t status); /* neither encrypted nor forbidden */
/* "normal", "encrypt" for a locked share, "decrypt" for an open one, or "other". 0 */
int ShareStatusGet(uint32_t status, char *text, size_t size);
uint32_t ShareDefaultStatusGet(const char *name);

/* ---- Paths ---- */

int TEBOSharePathGet(const char *name, char *path, size_t size);
int TEBOShareVolPathGet(const char *path, char *volumePath, size_t size);
/* The share that a path lies in, also below the folder of what an encrypted share holds. */
int TEBOShareNamePathGet(const char *path, char *name, size_t nameSize, char *sharePath, size_t sharePathSize);
/* "public/a/b" for "/volume1/public/a/b" */
int TLIBShareRelativePathGet(const char *path, char *relative, size_t size);
int TLIBShareEncryptPathGet(const char *sharePath, char *path, size_t size); /* "/volume1/@secret@" */
int TEBOShareIsShareRecycle(const char *path); /* 1 when it lies in a recycle bin, else 0 */
int SDKICheckFolderState(const char *path);    /* 1 for a folder, 0, or -1 */

enum { SHARE_LOC_INTERNAL = 1, SHARE_LOC_EXTERNAL = 2, SHARE_LOC_SHAREBIN = 3, SHARE_LOC_GLUSTER = 4 };
int TLIBShareLocTypeGet(const char *path); /* SHARE_LOC_..., or 0 */

/* The folder of a path's volume that shares are made in: the volume itself, but on an external disk of a machine that lives
 * on such disks its "@sharebin", which is made when missing. */
int TEBOShareBinPathGet(const char *path, char *folder, int size);
int TEBOShareTmpPathGet(const char *path, char *folder, int size); /* its "@tmp", where everybody may write */

/* Moves a share's folder to another place, by way of the "@tmp" of its volume: copies it there, puts the copy in its place,
 * both, or removes a copy that waits there. The last one copies straight into place. The old folder goes when all that it
 * holds is in the new one: at the end Samba's clients are cut off, and where others still write there after 10 seconds, it
 * stays (-1). Who merely stands in it hears that it is gone; what he has stored until then comes along, or, where that finds no
 * room, is in a folder like "web.1734562000" beside the old place. What else was in the new place gets such a name, too; but
 * where another share lies, there or in the old folder, none moves (kErrShareExists), nor does one in which something is mounted
 * (kErrMove), nor an encrypted one (kErrEncryptedShare), of which nothing is seen, or all in the clear. Of the options, a move
 * copies, stops at the first failure and lets files inherit lists; without any, files keep their owners and lists. */
enum { SHARE_MOVE_COPY = 1, SHARE_MOVE_PLACE = 2, SHARE_MOVE_BOTH = 3, SHARE_MOVE_CLEAN = 4, SHARE_MOVE_STRAIGHT = 8 };
int ShareMove(const char *oldPath, const char *newPath, int step, const TEBOCopyArgs *options);
/* Takes a folder out of the way, into the "@tmp" of its volume, and writes its new path. */
int TEBOShareMove2Tmp(const char *path, char *buffer, int size);

/* Removes a share's folder on a volume ("/volume...") with its metadata; every other path, and a type with bit 1 set,
 * stays. 1; -1 when something could not be removed. */
int SHAREIRemoveDir(const char *path, int type);

/* Makes a folder with a mode. An existing one stays as it is, or is removed first unless it is to be kept. */
int TEBOShareSetDestFolder(const char *path, int keep, mode_t mode);

/* ---- Shares on disks that come and go: /usr/tebo/etc/share_right.map keeps what Samba's configuration says of them ---- */

/* Keeps a share that Samba's configuration has. share, which may be NULL, is its present state, with another name when it was
 * renamed; guid, which may be NULL, names the section. 0, also when a share can't leave; or -1. */
int ShareMapSet(const char *name, const TEBOSHARE *share, const char *guid);
/* A new record, in place of what *share held: 1; 2 and kErrShareExists when there is such a share again; 0 when none is known; -1 */
int ShareMapGet(const char *name, TEBOSHARE **share);
int ShareMapRemove(const char *name);         /* 1; 0 when it wasn't there; or -1 */
int ShareCanMap(const char *name, int *bits); /* 1 or 0; bits, which may be NULL, are those of ShareNameCheck() */

/* ---- The index of a share's files ---- */

int TEBOShareFileIndexSet(int mode, const char *name); /* 1 starts it anew, anything else removes it */
int TEBOShareFileIndexIsEnabled(const char *name);     /* 1, 0 or -1 */
/* Where its database and its queue are. The path's length, or -1. */
int TEBOShareFileIndexDBPathGet(const char *name, char *path, int size);
int TEBOShareFileIndexQueuePathGet(const char *name, char *path, int size);

/* ---- Single settings of a record in memory: store it with TEBOShareDBSet. Texts are not copied ---- */

const char *TLIBShareNameGet(const TEBOSHARE *share);
const char *TLIBSharePathGet(const TEBOSHARE *share);
const char *TLIBShareDescriptionGet(const TEBOSHARE *share);
int TLIBShareDescriptionSet(TEBOSHARE *share, const char *comment); /* up to 64 characters */
int TLIBSharePrivListGet(const TEBOSHARE *share, const char **deny, const char **readWrite, const char **readOnly);
int TLIBSharePrivListSet(TEBOSHARE *share, const char *deny, const char *readWrite, const char *readOnly);
int TLIBShareAdvancePrivGet(const TEBOSHARE *share, int *ftpLimits);
int TLIBShareAdvancePrivSet(TEBOSHARE *share, int ftpLimits);
int TLIBShareBrowseableGet(const TEBOSHARE *share, int *browseable);
int TLIBShareBrowseableSet(TEBOSHARE *share, int browseable);

/* Bits of the status: 1 sets one, anything else clears it. */
int TLIBShareIsEncryptionGet(const TEBOSHARE *share, int *encrypted);
int TLIBShareIsEncryptionSet(TEBOSHARE *share, int encrypted);
int TLIBShareIsEncryptedGet(const TEBOSHARE *share, int *locked);
int TLIBShareIsEncryptedSet(TEBOSHARE *share, int locked); /* only an encrypted share can be locked */
int TLIBShareIsAutoDecryptGet(const TEBOSHARE *share, int *enabled);
int TLIBShareIsAutoDecryptSet(TEBOSHARE *share, int enabled);
int TLIBShareIsForbiddenGet(const TEBOSHARE *share, int *forbidden);
int TLIBShareIsForbiddenSet(TEBOSHARE *share, int forbidden);
int TLIBShareIndexStatusGet(const TEBOSHARE *share, int *enabled); /* of media */
int TLIBShareIndexStatusSet(TEBOSHARE *share, int enabled);
int TLIBShareFileIndexStatusGet(const TEBOSHARE *share, int *enabled);
int TLIBShareFileIndexStatusSet(TEBOSHARE *share, int enabled);
int TLIBShareACLStatusGet(const TEBOSHARE *share, int *enabled);
int TLIBShareACLStatusSet(TEBOSHARE *share, int enabled);
int TLIBShareRecycleStatusGet(const TEBOSHARE *share, int *enabled);
int TLIBShareRecycleStatusSet(TEBOSHARE *share, int enabled);
int TLIBShareRecycleAdminOnlyStatusGet(const TEBOSHARE *share, int *enabled);
int TLIBShareRecycleAdminOnlyStatusSet(TEBOSHARE *share, int enabled);
int TLIBShareHideUnreadableGet(const TEBOSHARE *share, int *enabled);
int TLIBShareHideUnreadableSet(TEBOSHARE *share, int enabled);
int TLIBShareIsWinShareGet(const TEBOSHARE *share, int *enabled);
int TLIBShareIsWinShareSet(TEBOSHARE *share, int enabled);
int TLIBShareIsSkipSmbPermGet(const TEBOSHARE *share, int *enabled);
int TLIBShareIsSkipSmbPermSet(TEBOSHARE *share, int enabled);
int TLIBShareSnapshotBrowsingStatusGet(const TEBOSHARE *share, int *enabled);
int TLIBShareSnapshotBrowsingStatusSet(TEBOSHARE *share, int enabled);
int TLIBShareIsReadOnlyGet(const TEBOSHARE *share, int *readOnly);
int TLIBShareIsReadOnlySet(TEBOSHARE *share, int readOnly); /* any value but 0 sets it */

TEBO_API_END
#endif
