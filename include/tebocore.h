/* The core library of the appliance: error record, containers, settings files, locks, processes, texts and model facts.
 *
 * A failing call stores a code in the error record; a successful one leaves the record as it was. Unless a comment says
 * otherwise a function returns 0 (or a count) on success and a negative value on failure, and the caller keeps what it
 * passes in. Memory that a call hands out is released with free(), lists and hashes with their own Free function. */
#ifndef TEBOCORE_H
#define TEBOCORE_H

#include <stddef.h>
#include <stdint.h>
#include <stdio.h>
#include <sys/types.h>
#include <time.h>

/* On 32 bits the library has times and file sizes of 64 bits. So must its callers: compile them with -D_TIME_BITS=64
 * -D_FILE_OFFSET_BITS=64, as the pkg-config and CMake packages say. */
typedef char TEBO_NEEDS_TIME_BITS_64[sizeof(time_t) == 8 ? 1 : -1];

#ifdef __cplusplus
extern "C" {
#endif
#pragma GCC visibility push(default)

/* ---- Error record: one for each process ---- */

enum {
  TLIBC_ERR_FAILURE = 0x0100,
  TLIBC_ERR_NO_MEMORY = 0x0200,
  TLIBC_ERR_LOCK = 0x0400,
  TLIBC_ERR_UNLOCK = 0x0500,
  TLIBC_ERR_OPEN = 0x0900,
  TLIBC_ERR_READ = 0x0A00,
  TLIBC_ERR_WRITE = 0x0B00,
  TLIBC_ERR_BAD_PARAMETER = 0x0D00,
  TLIBC_ERR_KEY_ABSENT = 0x2000,
  TLIBC_ERR_SECTION_ABSENT = 0x2200,
  TLIBC_ERR_RENAME = 0x2800,
  TLIBC_ERR_EXEC = 0x2A00,
  TLIBC_ERR_TIMEOUT = 0x2E00,
  TLIBC_ERR_UNLINK = 0x3900,
  TLIBC_ERR_DATABASE_END = 0xB500
};

void TLIBCErrSetEx(int code, const char *file, int line); /* code 0 clears the record */
int TLIBCErrGet(void);
const char *TLIBCErrorGetFile(void); /* never NULL */
int TLIBCErrorGetLine(void);

/* ---- String lists: growable, in push order, duplicates stay. The header never moves ---- */

typedef struct TLIBSZLIST {
  int count;
  int capacity;
  int unused;
  int flag; /* free for callers */
  char **items;
} TLIBSZLIST, *PTLIBSZLIST;

PTLIBSZLIST TLIBCSzListAlloc(int capacity); /* the capacity is a hint; NULL on failure */
void TLIBCSzListFree(PTLIBSZLIST list);     /* NULL is allowed */
int TLIBCSzListPush(PTLIBSZLIST *list, const char *item);
char *TLIBCSzListGet(PTLIBSZLIST list, int index);           /* writable in place; NULL past the end */
int TLIBCSzListFind(PTLIBSZLIST list, const char *item);     /* index, or negative when absent */
int TLIBCSzListCaseFind(PTLIBSZLIST list, const char *item); /* the same, ignoring case */
int TLIBCSzListSet(PTLIBSZLIST *list, int index, const char *item);
int TLIBCSzListInsert(PTLIBSZLIST *list, int index, const char *item);
int TLIBCSzListRemove(PTLIBSZLIST list, int index);
int TLIBCSzListRemoveAll(PTLIBSZLIST list);
int TLIBCSzListPop(PTLIBSZLIST list);                 /* takes off the first item */
int TLIBCSzListSortItems(PTLIBSZLIST list, int mode); /* ascending by byte, whatever the mode */
/* Joins into *text, a heap buffer of *size bytes that may grow (NULL and 0 at first). */
int TLIBCSzListJoin(PTLIBSZLIST list, const char *separator, char **text, int *size);
int TLIBCSzListOr(PTLIBSZLIST *list, PTLIBSZLIST other);           /* adds what is missing; 1, or 0 on failure */
int TLIBCSzListAnd(PTLIBSZLIST list, PTLIBSZLIST other, int flag); /* keeps what both hold; how many are left */

/* ---- String hashes: text to text, enumerated in the order of insertion. The header never moves ---- */

typedef struct TLIBSZHASH *PTLIBSZHASH;

PTLIBSZHASH TLIBCSzHashAlloc(int capacity); /* the capacity is a hint; NULL on failure */
void TLIBCSzHashFree(PTLIBSZHASH hash);     /* NULL is allowed */
int TLIBCSzHashSetValue(PTLIBSZHASH *hash, const char *key, const char *value);
char *TLIBCSzHashGetValue(PTLIBSZHASH hash, const char *key); /* NULL when absent */
int TLIBCSzHashEnumKey(PTLIBSZHASH hash, PTLIBSZLIST *keys);  /* appends the keys; their number */
int TLIBCSzHashPairNum(PTLIBSZHASH hash);
int TLIBCSzHashRemoveKey(PTLIBSZHASH hash, const char *key);
int TLIBCHashRemoveAll(PTLIBSZHASH hash);

/* ---- Doubly linked lists of records that the list copies and releases ---- */

typedef struct TLIBDLIST *PTLIBCDLIST;
typedef void *(*TLIBC_COPY)(const void *record); /* NULL on failure */
typedef void (*TLIBC_RELEASE)(void *record);

PTLIBCDLIST TLIBCDListAlloc(TLIBC_COPY copy, TLIBC_RELEASE release);
int TLIBCDListAppend(PTLIBCDLIST list, const void *record);
int TLIBCDListCount(PTLIBCDLIST list);
void TLIBCDListFree(PTLIBCDLIST list);
/* In list order; stops at the first negative answer and returns it. */
int TLIBCDListForEach(PTLIBCDLIST list, int (*visit)(void *record, void *argument), void *argument);

/* ---- Key files: a line sets a key to a value, quoted or not. Formats hold the key's and the value's "%s"; without one
 *      a line reads key="value". Writers keep every other line, the mode and the owner, and replace the file as a whole,
 *      so a reader sees the old content or the new one ---- */

/* The value's length, cut to size - 1 in the buffer; 0 when absent (recorded as 0x2000) or empty; negative on failure */
int TLIBCFileGetKeyValue(const char *path, const char *key, char *value, int size, int unused);
/* 1 when equal ignoring case, else 0 */
int TLIBCFileCheckKeyValue(const char *path, const char *key, const char *value, int unused);
int TLIBCFileSetKeyValue(const char *path, const char *key, const char *value, const char *format); /* 1 on success */
int TLIBCFileRemoveKey(const char *path, const char *key); /* 1 removed, 0 absent */
/* Adds the pairs of the wanted keys (NULL: of all) to the hash; their number. */
int TLIBCFileGetKeys(const char *path, PTLIBSZLIST keys, PTLIBSZHASH *pairs, const char *separator);
/* Sets and removes several keys at once; either hash may be NULL. */
int TLIBCFileSetKeys(const char *path, PTLIBSZHASH set, PTLIBSZHASH remove, const char *format);
int TLIBCFileSetPair(const char *path, PTLIBSZHASH pairs, int unused); /* writes a new key file of these pairs */

/* The run-time settings, /etc/teboinfo.conf. */
int TLIBCINFOSetKeyValue(const char *key, const char *value);
int TLIBCINFORemoveKey(const char *key); /* 0 also when absent */
/* A copy of single settings that all processes share and a restart loses. */
int TLIBCInfoCopyKeyValToTmp(const char *key);
int TLIBCInfoGetKeyValFromTmp(const char *key, char *value, int size);

/* ---- Section files: [name], then lines key = value; without a format a line reads <tab>key=value ---- */

int TLIBCFileGetSection(const char *path, const char *section, PTLIBSZHASH *pairs); /* adds to the hash; keys read */
int TLIBCFileAddSection(const char *path, const char *section, PTLIBSZHASH pairs, const char *format); /* 1; 0 exists */
/* Replaces the keys and, unless newName is NULL, the name: 1; 0 when there is no such section. */
int TLIBCFileSetSection(const char *path, const char *section, const char *newName, PTLIBSZHASH pairs,
                        const char *format);
int TLIBCFileRemoveSection(const char *path, const char *section); /* 1 removed; 0 absent */
int TLIBCFileEnumSection(const char *path, PTLIBSZLIST *names);    /* appends the names; their number */
int TLIBCFileGetSectionValue(const char *path, const char *section, const char *key, char *value, int size);
int TLIBCFileSetSectionValue(const char *path, const char *section, const char *key, const char *value,
                             const char *format);
int TLIBCIFileModifySection(const char *path, const char *section, PTLIBSZHASH pairs, int unused); /* 1; 0 absent */
int TLIBCIFileIsSection(const char *line);
int TLIBCIFileMatchSection(const char *line, const char *section);

/* ---- Single lines of text files. A mode says how a line matches a text ---- */

enum { TLIBC_LINE_WORD = 0, TLIBC_LINE_CONTAINS = 1, TLIBC_LINE_BEGINS = 2 };

int TLIBCFileGetLine(const char *path, const char *text, char *line, int size, int mode); /* above 0 found, 0 none */
int TLIBCFileSetLine(const char *path, const char *text, const char *line, int mode); /* NULL deletes; lines changed */
int TLIBCFileAddLine(const char *path, const char *line, int unused);
int TLIBCFileReplaceLine(const char *path, const char *oldLine, const char *newLine, int unused); /* whole lines */
int TLIBCFileRemoveLine(const char *path, const char *line);
/* A line matches when each item of the list equals its field, between runs of blanks; "" stands for any. */
int TLIBCFileAddLineByKey(const char *path, PTLIBSZLIST fields, const char *separator, const char *line);
int TLIBCFileSetLineByKey(const char *path, PTLIBSZLIST fields, const char *separator, const char *line);
int TLIBCFileReplaceSubStr(const char *path, const char *text, const char *replacement);
int TLIBCILineMatch(const char *line, const char *text, int mode);
int TLIBCFileReadLines(const char *path, PTLIBSZLIST *lines); /* appends every line with its line end; their number */

/* ---- Key/value databases: records of bytes, ordered by key ---- */

typedef struct TLIBBDB *PTLIBCBDB;

enum { TLIBC_BDB_READ = 0, TLIBC_BDB_WRITE = 2, TLIBC_BDB_CREATE = 0x42 };
enum { TLIBC_BDB_FIRST = 2, TLIBC_BDB_LAST = 3, TLIBC_BDB_NEXT = 4 };

/* With O_EXCL added to TLIBC_BDB_CREATE the file must be new, and it holds the records once it is closed: many are stored
 * fast. NULL on failure. */
PTLIBCBDB TLIBCBdbOpen(const char *path, int flags, int unused);
int TLIBCBdbClose(PTLIBCBDB db);
void TLIBCBdbFree(void *buffer); /* free() */
int TLIBCBdbGet(PTLIBCBDB db, const void *key, int keyLength, void **value, int *valueLength);
int TLIBCBdbSet(PTLIBCBDB db, const void *key, int keyLength, const void *value, int valueLength);
int TLIBCBdbDelete(PTLIBCBDB db, const void *key, int keyLength);
int TLIBCBdbCursorSetType(PTLIBCBDB db, int type); /* which record the next read gives */
/* Grows what the pointers hold (NULL at first); non-zero at the end, with 0xB500. */
int TLIBCBdbCursorGet(PTLIBCBDB db, int unused, void **key, int *keyLength, void **value, int *valueLength);
/* The time stamps of the files that a database was built from. */
int TLIBCBdbConfSyncTimeSet(PTLIBCBDB db, time_t modified);
int TLIBCBdbFileSyncTimeSet(PTLIBCBDB db, const char *path);
int TLIBCBdbIsNeedToRebuild(PTLIBCBDB db, time_t modified); /* 1 when a source has changed since */

/* ---- Files and folders ---- */

typedef struct TLIBCSTAT {
  mode_t mode;
  uid_t uid;
  gid_t gid;
  int64_t size;
  struct timespec accessTime, modifyTime, changeTime;
  unsigned int attributes; /* 2 archive, 4 hidden, 8 system, 0x20 locked */
} TLIBCSTAT;

int TLIBCFileExist(const char *path); /* 1 or 0 */
int TLIBCFileTouch(const char *path);
int TLIBCSysRename(const char *from, const char *to);
int TLIBCSysRemove(const char *path);
int TLIBCSysUnlink(const char *path);
int TLIBCFileITmpName(const char *path, char *name, int size); /* an unused name in the same folder */
FILE *TLIBCFileTempFileOpen(char *pattern);                    /* ends in XXXXXX and is filled in; mode 0600 */
int TLIBCFileEnumDir(const char *path, const char *pattern, int flags, PTLIBSZLIST *names); /* sorted; their number */
int TLIBCFileStat(const char *path, int flags, TLIBCSTAT *record);
int TLIBCFileFStat(int fd, int flags, TLIBCSTAT *record);
int TLIBCFileLStat(const char *path, int flags, TLIBCSTAT *record);
int TLIBCFileUTime(const char *path, int flags, const TLIBCSTAT *record);

/* ---- Locks between processes. A word holds one or more class bits and, in its low bits, 5 to share or 6 to exclude.
 *      A process may take again what it holds; all locks end with their process ---- */

enum {
  TLIBC_LOCK_SHARED = 5,
  TLIBC_LOCK_EXCLUSIVE = 6,
  LOCK_USER = 0x10,
  LOCK_GROUP = 0x20,
  LOCK_SHARE = 0x40,
  LOCK_WINDOWS = 0x80, /* the names and servers of the Windows network */
  LOCK_NETWORK = 0x100,
  LOCK_TEBOINFO = 0x800,
  LOCK_AFP = 0x1000,
  LOCK_USBIDMAP = 0x20000,
  LOCK_FSTAB = 0x100000,
  LOCK_SPACE = 0x400000,
  LOCK_NET_SERVICE = 0x1000000
};

int TLIBCFileLock(unsigned int classAndMode, int seconds); /* 0 taken; -1 not in time */
int TLIBCFileUnlock(unsigned int lockClass);
int TLIBCFileCloseLock(void); /* in a forked child: lets go of the parent's locks without releasing them */
int TLIBCFileLockTimeByFile(const char *path, int unused, int *fd, int seconds); /* 1 and the descriptor to unlock */
int TLIBCFileUnlockByFile(int fd);                                               /* 1 on success */
#ifdef __cplusplus
int TLIBCFileLockByFile(const char *path, int unused, int *fd, int alsoUnused = -1); /* the same, never waiting */
#else
int TLIBCFileLockByFile(const char *path, int unused, int *fd, int alsoUnused);
#endif
int TLIBCSemOpen(int key); /* a System V semaphore that starts free and is given back when its holder dies */
int TLIBCSemLock(int semaphore);
int TLIBCSemUnlock(int semaphore);
int TLIBCSemClose(int semaphore);

/* ---- Processes. A run gives the exit status, 0 to 255, or a negative value when the program could not be started
 *      (0x2A00) or was killed. Argument vectors may begin with the path or with the first argument ---- */

enum { TLIBC_EXEC_WAIT = 0xBB, TLIBC_EXEC_REPLACE = 0xB3 };

int TLIBCExec(const char *path, ...) __attribute__((sentinel));
int TLIBCExecv(const char *path, const char *const argv[], int unused);
/* Runs and waits, or replaces the process image and returns only when that fails. */
int TLIBCExecl(const char *path, int flags, ...) __attribute__((sentinel));
/* Kills the program and its children when the time is over, with 0x2E00. The environment is added to the caller's. */
int TLIBCTimedExecWithEnv(const char *path, const char *const argv[], const char *const environment[], int seconds);
FILE *TLIBCPopen(const char *path, ...) __attribute__((sentinel)); /* the program's standard output; NULL on failure */
FILE *TLIBCPopenv(const char *path, const char *const argv[], const char *mode);
int TLIBCPclose(FILE *output);          /* the wait status */
pid_t TLIBCProcFork(void);              /* the parent waits for the child */
pid_t TLIBCProcForkChildNoWait(void);   /* nobody has to wait */
int TLIBCReadPidFile(const char *path); /* 0 when there is no file */
int TLIBCProcAlive(pid_t pid);
int TLIBCProcAliveByPidFile(const char *path);
int TLIBCProcSignalByPidFile(const char *path, int signal);
int TLIBCProcPidFileCreate(const char *path);
/* By their names only the machine's own processes are found, and not those of its containers. */
int TLIBCPs(const char *name, pid_t *pids, int max); /* processes of a base name or full path; how many, at most max */
int TLIBCBlProcessIsAlive(const char *name);
int TLIBCIsProcAlive(const char *pathEnd);
int TLIBCKill(const char *name, int unused); /* ends all processes of the name */

typedef struct TLIBCPROC {
  pid_t pid, parent;
  char name[16]; /* as the kernel shortens it */
  uid_t uid;
} TLIBCPROC;

TLIBCPROC *TLIBCProcGetByPid(pid_t pid); /* released with free() */

/* ---- Texts ---- */

/* Appends the pieces that are not empty; how many. StrSep appends the empty fields, too. */
int TLIBCStrTok(const char *text, const char *delimiters, PTLIBSZLIST *pieces);
int TLIBCStrSep(const char *text, const char *delimiters, PTLIBSZLIST *fields);
int TLIBCStrTokIndex(const char *text, const char *delimiters, int index, char *piece, int size); /* 1; 0 none */
int TLIBCStrTrimSpace(char *text, int unused);
int TLIBCStrReplace(char *buffer, const char *text, const char *replacement, int unused, int size);
int TLIBCStrDelete(char *buffer, const char *text);
int TLIBCStrCaseLower(char *text);
int TLIBCStrCat(char **buffer, const char *text);                                 /* grows a heap text, NULL at first */
char *TLIBCStrGet(const char *format, ...) __attribute__((format(printf, 1, 2))); /* a new heap text */
void TLIBCStrPut(char *text);                                                     /* releases it */
int TLIBCStrEncodeColon(const char *text, char *encoded, int size);
int TLIBCStrDecodeColon(const char *text, char *decoded, int size);
int TLIBCCheckAndRealloc(void **block, int *size, int needed); /* grows a heap block when it is too small */

int TLIBCUnicodeUTF8StrUpper(const char *text, char *upper, int size); /* independent of the locale; length in bytes */
int TLIBCUnicodeUTF8StrCaseCmp(const char *a, const char *b);
int TLIBCUnicodeUTF8StrCountChar(const char *text);
int TLIBCUnicodeIsUTF8(const char *text);
int TLIBCCodePageGet(int unused, int *codePage);
int TLIBCCodepageValueParse(int unused, const char *language);
/* The converted text's length; 0 or below: nothing was converted. */
int TLIBCUnicodeStrCPToUTF8(int codePage, const char *text, char *converted, int size);
int TLIBCUnicodeStrUTF8ToCP(int codePage, const char *text, char *converted, int size);

/* ---- Results of a batch: one error code for each item, and whether its plug-ins went well ---- */

typedef struct TLIBCMRESULT *PTLIBCMRESULT;

PTLIBCMRESULT TLIBCMResultAlloc(void);
void TLIBCMResultFree(PTLIBCMRESULT result);
PTLIBCMRESULT TLIBCMResultInit(PTLIBCMRESULT result, int count, int code); /* the record to use from now on, or NULL */
int TLIBCMResultSetCoreError(PTLIBCMRESULT result, int index, int code);
int *TLIBCMResultCoreErrorsGet(PTLIBCMRESULT result);
int TLIBCMResultSetPluginError(PTLIBCMRESULT result);
int TLIBCMResultCoreSuccess(PTLIBCMRESULT result);
int TLIBCMResultPluginSuccess(PTLIBCMRESULT result);

/* ---- What the model can do: /etc.defaults/teboinfo.conf ---- */

int TLIBCSupportGet(const char *key); /* 1 when the key is "yes" */
int TLIBCSupportRAID(void);
int TLIBCSupportRAIDGroup(void);
int TLIBCSupportSAS(void);
int TLIBCSupportDualhead(void);
int TLIBCSupportUart2(void);
int TLIBCIsJackBrick(void); /* fed by USB storage, without internal disks */
int TLIBCIsRouterOS(void);
int TLIBCMaxDiskGet(void); /* 0 only when the model has no disks */
int TLIBCMaxSysRaidDiskGet(void);
int TLIBCMaxConnectionGet(void);
int TLIBCConfigUart2(int fd);
int TLIBCModuleIsLoad(const char *module); /* 1, 0, or -1 when the kernel doesn't tell */
int TLIBCGetAllConnPidOfSmb(PTLIBSZHASH names, int unused, PTLIBSZLIST *pids);

#pragma GCC visibility pop
#ifdef __cplusplus
}
#endif
#endif
