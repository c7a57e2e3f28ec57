/* Storage spaces: disks joined by arrays and volume groups, with what lies on them.
 *
 * Functions return 0 or -1 unless told otherwise. Lists of records are released with the Free function of their kind. A
 * disk is the path of a whole disk, such as "/dev/sda". */
#ifndef TEBOSDK_SPACE_H
#define TEBOSDK_SPACE_H

#include <stddef.h>
#include <stdint.h>
#include <tebocore.h>
#include <tebosdk/api.h>
#include <tebosdk/lvm.h>
#include <tebosdk/raid.h>

/* ======== The record of a space ======== */

/* What lies on a space. The bits can be joined to a mask. */
enum {
  SPACE_REF_VOLUME = 1,
  SPACE_REF_ISCSI = 2,
  SPACE_REF_POOL = 4,
  SPACE_REF_SSD_CACHE = 8, /* of another space */
  SPACE_REF_UNUSED = 16,
  SPACE_REF_ALL = 31
};

/* How a space is built. */
enum {
  SPACE_DEV_VXR = 1,        /* flexible: arrays in layers over disks of different sizes */
  SPACE_DEV_RAID = 2,       /* one array of a chosen level, or a pool on one */
  SPACE_DEV_DISK = 3,       /* one disk without RAID */
  SPACE_DEV_EUNIT_RAID = 4, /* arrays of expansion units, numbered above 100 */
  SPACE_DEV_MIXED_RAID = 5, /* arrays of both kinds */
  SPACE_DEV_RAID_GROUP = 6  /* several disk groups, an array on each */
};

/* What is wrong with a space: bits; 0 is normal. */
enum {
  SPACE_STATUS_CRASHED = 1, /* an array is, or the SSD cache above it */
  SPACE_STATUS_DEGRADED = 2,
  SPACE_STATUS_VG_CRASHED = 4,
  SPACE_STATUS_TASK_LOCKED = 8
};

enum {
  SPACE_ACTION_IDLE = 1,
  SPACE_ACTION_SYNCING = 2, /* an array does */
  SPACE_ACTION_BUILDING = 3 /* a storage task runs */
};

/* Where the disks of a space sit. */
enum {
  SPACE_CONTAINER_MIXED = 1, /* in more than one place */
  SPACE_CONTAINER_INTERNAL = 2,
  SPACE_CONTAINER_EUNIT = 4, /* in one expansion unit */
  SPACE_CONTAINER_NONE = 8
};

/* What can be done with a space. */
enum {
  SPACE_TASK_NONE = -1,
  SPACE_TASK_CREATE = 1,
  SPACE_TASK_REPAIR = 4,
  SPACE_TASK_ADD_DISK = 5,
  SPACE_TASK_EXPAND_UNALLOCATED = 6,
  SPACE_TASK_ADD_MIRROR = 7, /* to an array of one disk */
  SPACE_TASK_RAID1_TO_RAID5 = 8,
  SPACE_TASK_RAID5_TO_RAID6 = 9,
  SPACE_TASK_MORE_MIRRORS = 10,
  SPACE_TASK_RAID5_WITH_SPARE = 11,
  SPACE_TASK_SYNC_MIRROR = 12,
  SPACE_TASK_SYNC_PARITY = 13,
  SPACE_TASK_SYNC_OTHER = 14
};

typedef struct SPACE_INFO {
  char path[128];       /* of the array, the group of a pool, the logical volume or the data partition */
  char reference[257];  /* the mount path, the LUN's name, the cached space's UUID, "@unused" or the pool's own path */
  char poolPath[128];   /* the path itself, but for what lies in a pool */
  char originPath[128]; /* of the snapshot layer; empty when there is none */
  char topPath[128];    /* the device to use in the place of the path; empty without layers */
  int deviceType;       /* SPACE_DEV_... */
  int status;           /* SPACE_STATUS_... */
  int action;           /* SPACE_ACTION_... */
  int task, step;       /* of what runs */
  uint64_t done, total; /* how far it is */
  int pid;
  int container;     /* SPACE_CONTAINER_... */
  int referenceType; /* SPACE_REF_... */
  int protection;    /* of a flexible space: how many disks may fail, 1 or 2; else 0 */
  uint64_t size;     /* in bytes */
  LVM_VG_INFO *vg;   /* or NULL */
  RAID_LIST *raids;  /* or NULL; the spaces of a pool share both */
  struct SPACE_INFO *next;
} SPACE_INFO;

/* Which spaces are meant; what is NULL is not asked. */
typedef struct SPACE_FILTER {
  const char *reference; /* never matches a pool */
  const char *path;
  const char *disk; /* a member, or a partition of it */
  const char *vgPath;
  const char *vgUuid;
  const char *raidPath;
  const char *poolPath; /* what lies in this pool */
  const int *action;
  const int *referenceTypes; /* a mask */
} SPACE_FILTER;

/* ======== Requests ======== */

/* How many disks a task takes, and how large they must be. */
typedef struct SPACE_DISK_LIMIT {
  int most;      /* -1: any number */
  int least;     /* negative: any number */
  uint64_t size; /* of each, in bytes; 0: any */
} SPACE_DISK_LIMIT;

/* What long operations tell their callers on the way. */
typedef struct SPACE_PROGRESS {
  int step;
  PTLIBSZLIST devices; /* only for the call; or NULL */
  SPACE_INFO *space;   /* that changes, or NULL */
} SPACE_PROGRESS;
typedef void (*SPACE_PROGRESS_CALLBACK)(SPACE_PROGRESS *progress);

typedef struct SPACE_MULTI_DISKGROUP_IN {
  PTLIBSZLIST disks;
  void *target; /* adding disks: a SPACE_MULTI_RAID_ADDDISK_IN; creating: the array's path as text, or NULL */
  struct SPACE_MULTI_DISKGROUP_IN *next;
} SPACE_MULTI_DISKGROUP_IN;

typedef struct SPACE_CREATE_INPUT {
  int referenceType; /* SPACE_REF_... */
  int deviceType;    /* SPACE_DEV_VXR, _RAID, _DISK or _RAID_GROUP */
  int level;         /* RAID_...; not for flexible spaces */
  int protection;    /* of a flexible space: how many disks may fail, 1 or 2 */
  int spares;        /* of each array */
  int unused;
  uint64_t mebibytes;  /* of the logical volume; 0: all that is free */
  int check;           /* wait until the arrays are in sync, or read all disks */
  int noDump;          /* leave the mapping file to the caller */
  int keepLayout;      /* the disks have their system partitions */
  char vgPath[128];    /* for a pool; empty: a free one */
  char reference[257]; /* "/volume1" or the LUN's name */
  char poolPath[128];  /* add a logical volume to this pool and build nothing */
  char description[512];
  const char *reuseId; /* NULL: a free one */
  PTLIBSZLIST disks;
  PTLIBSZLIST mdPaths; /* taken when there are as many as arrays; or NULL */
  SPACE_MULTI_DISKGROUP_IN *groups;
  SPACE_PROGRESS_CALLBACK progress; /* or NULL */
  char lvName[128];                 /* for a LUN in a pool; empty: a free one */
} SPACE_CREATE_INPUT;

/* ======== What is written on the disks ======== */

/* The super block that each disk of a space carries. */
typedef struct TEBO_BLOCK {
  char magic[64]; /* empty: no valid block */
  int version;
  int referenceType;
  char reference[256];
  char reuseId[128];
  char description[512];
  int crossesUnits; /* the disks are not all in one place */
  int cacheMode;
  char cache[256];
  int hasVg;
  char vgPath[128];
  char vgUuid[256];
  int pvCount; /* that the group is meant to have */
  PTLIBSZLIST raidUuids;
} TEBO_BLOCK;

/* From what a super block is made. */
enum {
  SPACE_BLOCK_FROM_SPACE = 0,
  SPACE_BLOCK_FROM_REQUEST = 1,
  SPACE_BLOCK_FROM_UUIDS = 2,
  SPACE_BLOCK_FROM_DEVICE = 3, /* one that was found without a block */
  SPACE_BLOCK_FROM_DISK = 4    /* the volume on a single disk */
};

typedef struct SPACE_BLOCK_INIT_IN {
  int kind; /* SPACE_BLOCK_FROM_... */
  const SPACE_INFO *space;
  const char *device; /* from a space: an array that it gets; from a device: the one to look at */
  int referenceType;
  char reference[256];
  char reuseId[128];
  char description[512];
  int crossesUnits;
  int cacheMode;
  char cache[256];
  int hasVg;
  char vgPath[128];
  char vgUuid[256];
  int pvCount;
  PTLIBSZLIST raidUuids, mdPaths, disks;
  const char *spacePath;
} SPACE_BLOCK_INIT_IN;

typedef struct SPACE_BLOCK_UPDATE_IN {
  const SPACE_INFO *space;
  const char *mdPath;            /* of an added array, or NULL */
  const char *oldUuid, *newUuid; /* of an array that was built anew, or NULL */
  PTLIBSZLIST disks;             /* that were added, or NULL */
} SPACE_BLOCK_UPDATE_IN;

/* The store that a pool keeps in a logical volume of its own: what the volume group can't say about its volumes. */
typedef struct SPACE_POOL_META_HEADER {
  char magic[64];
  uint32_t version;
  uint32_t count; /* of live records */
} SPACE_POOL_META_HEADER;

typedef struct SPACE_POOL_META {
  int fd; /* -1 when closed */
  char path[257];
  SPACE_POOL_META_HEADER header;
} SPACE_POOL_META;

typedef struct SPACE_POOL_META_QUERY {
  const char *key, *value; /* one of them is known, the other NULL */
} SPACE_POOL_META_QUERY;

/* Each gives 1 when the record was there, 0 or -1; add gives 0 or -1. */
typedef struct SPACE_POOL_META_OPERATIONS {
  int (*add)(SPACE_POOL_META *store, const char *key, const char *value);
  int (*getValue)(SPACE_POOL_META *store, const char *key, char *value, size_t size);
  int (*getKey)(SPACE_POOL_META *store, const char *value, char *key, size_t size);
  int (*setValue)(SPACE_POOL_META *store, const char *key, const char *value);
  int (*remove)(SPACE_POOL_META *store, const char *key);
  int (*enumerate)(SPACE_POOL_META *store, PTLIBSZHASH *records);
} SPACE_POOL_META_OPERATIONS;

typedef struct SPACE_POOL_LV_ADD_IN {
  const char *vgPath;
  const char *reference;   /* "/volume1", the LUN's name, or "lv" for what fills the whole group */
  const char *description; /* of a volume */
  uint64_t mebibytes;      /* 0: all that is free */
  const char *lvName;      /* for a LUN, or NULL */
} SPACE_POOL_LV_ADD_IN;

typedef struct SPACE_POOL_LV_NAME_IN {
  const char *reference, *vgPath;
  const char *lvName; /* that a LUN's volume should get, or NULL */
} SPACE_POOL_LV_NAME_IN;

typedef struct SPACE_POOL_LV_PARSE_IN {
  const TEBO_BLOCK *block; /* of the space; NULL for a pool's volumes */
  const LVM_LV *lv;
  const char *vgPath;
} SPACE_POOL_LV_PARSE_IN;

/* What people call a space, and the number that it keeps while its path changes. */
typedef struct SPACE_META {
  char path[128];
  char reuseId[128]; /* "reuse_1" */
  char description[512];
  struct SPACE_META *next;
} SPACE_META;

typedef struct SPACE_META_FILTER {
  const char *path, *reuseId, *description; /* what is NULL is not asked */
} SPACE_META_FILTER;

/* ======== Locks of storage actions ======== */

enum {
  SPACE_LOCK_BATCH = 0x1,
  SPACE_LOCK_VG = 0x2,
  SPACE_LOCK_ISCSI_PROGRESS = 0x4,
  SPACE_LOCK_ISCSI_LUN = 0x8,
  SPACE_LOCK_ISCSI_TARGET = 0x10,
  SPACE_LOCK_ISCSI_MAPPING = 0x20,
  SPACE_LOCK_ISCSI_ACL = 0x40,
  SPACE_LOCK_SERVICE = 0x80,
  SPACE_LOCK_LUN_BACKUP = 0x100,
  SPACE_LOCK_ISCSI_FAMILY = 0x200,
  SPACE_LOCK_SNAPSHOT_PROGRESS = 0x400,
  SPACE_LOCK_SEQUENCE = 0x800,
  SPACE_LOCK_ISCSI_SST = 0x1000
};

typedef struct SPACE_LOCK_FILE {
  int bit;          /* 0 ends the table */
  const char *path; /* NULL there */
} SPACE_LOCK_FILE;

typedef struct SPACE_LOCK_STATE {
  int value;   /* 1 free, 0 taken */
  int pid;     /* of the last process that took or released it */
  int waiting; /* how many processes */
} SPACE_LOCK_STATE;

enum { SPACE_SERVICE_START = 1, SPACE_SERVICE_STOP = 2 };

/* ======== Disks and their partitions. Sizes are sectors of 512 bytes unless told otherwise ======== */

enum { SPACE_RESERVE_GAP = 1, SPACE_RESERVE_SYSTEM = 2, SPACE_RESERVE_ALIGNMENT = 4 };

typedef struct SPACE_DISK_RESERVE {
  uint32_t parts; /* SPACE_RESERVE_... joined */
  uint64_t diskSize;
  const int *layout; /* the version; NULL: the installed system's */
} SPACE_DISK_RESERVE;

typedef struct SPACE_DISK_SIZE {
  char disk[32];
  uint64_t size, alignedSize;
  uint64_t freeSize; /* behind the system partitions; in planning what is left */
} SPACE_DISK_SIZE;

typedef struct SPACE_DISK_CONTAINER {
  int container; /* SPACE_CONTAINER_... */
  int internalDisks, unitDisks;
} SPACE_DISK_CONTAINER;

typedef struct SPACE_DISK_STATUS_INPUT {
  const char *disk;
  const RAID_SYSTEM *system; /* NULL: not asked */
  const SPACE_INFO *spaces;  /* NULL: not asked */
} SPACE_DISK_STATUS_INPUT;

enum {
  SPACE_DISK_USED = 1,      /* by a space */
  SPACE_DISK_FAULTY = 2,    /* in that space */
  SPACE_DISK_IN_SYSTEM = 4, /* a member of the system arrays */
  SPACE_DISK_SYSTEM_DAMAGED = 8
};

typedef struct SPACE_DISK_STATUS {
  char disk[64];
  char space[128];
  int referenceType;
  int status; /* SPACE_DISK_... joined */
} SPACE_DISK_STATUS;

typedef struct SPACE_MIN_SIZE_INPUT {
  const SPACE_INFO *space;
  const char *mdPath; /* NULL: all arrays */
  const int *layout;
} SPACE_MIN_SIZE_INPUT;

/* The data partitions that a kind of space has on its disks. */
enum {
  DATA_PART_PRIMARY = 1,   /* partition 3 */
  DATA_PART_LOGICAL = 2,   /* partitions from 5 on, one for each layer of a flexible space */
  DATA_PART_WHOLE_DISK = 3 /* none */
};

typedef struct SPACE_DISK_INPUT {
  int protection; /* of a flexible space: how many disks may fail, 1 or 2 */
  int deviceType; /* SPACE_DEV_... */
  PTLIBSZLIST disks;
  int keepLayout;          /* the disks have their system partitions: their version holds */
  const SPACE_INFO *space; /* the one that gets the disks; NULL: a new one */
  const RAID_INFO *raid;   /* of a space with arrays of both kinds: the one that gets them */
  const int *level;        /* not NULL but for flexible spaces */
  int layout;              /* the version, 1 to 10 */
  int fill;                /* use each disk to its end; else disks of similar size get partitions of one size */
} SPACE_DISK_INPUT;

/* A partition to make on each of some disks. */
typedef struct SPACE_PARTITION_LIST {
  int number; /* -1: the whole disk */
  uint64_t size;
  PTLIBSZLIST disks;
  struct SPACE_PARTITION_LIST *next;
  int fill; /* 1: to the end of the disk */
} SPACE_PARTITION_LIST;

typedef struct SPACE_DATA_PARTITION {
  int number;
  uint64_t start, end, size;
} SPACE_DATA_PARTITION;

/* ======== Storage tasks, announced to all other processes ======== */

typedef struct SPACE_BUILD_FILE_OBJ {
  int32_t pid, sequence;
  int32_t spaceType, deviceType;
  int32_t task, step;
  char path[257];
  PTLIBSZLIST buildingDevices, disks;
  char poolPath[128];
  int32_t raidLevel, addsSpare;
  char reuseId[128];
  struct SPACE_BUILD_FILE_OBJ *next;
  char targetPath[257];
} SPACE_BUILD_FILE_OBJ;

typedef struct SPACE_BUILD_FILE_SEARCH {
  const char *path, *disk; /* either may be NULL */
} SPACE_BUILD_FILE_SEARCH;

/* What TEBOSpacePathUnusedGet finds. */
enum {
  SPACE_UNUSED_VOLUME = 1,   /* "/volume1" */
  SPACE_UNUSED_RAID = 2,     /* "/dev/md2" */
  SPACE_UNUSED_POOL = 3,     /* "/dev/vg1" */
  SPACE_UNUSED_VG = 4,       /* "/dev/vg1000", for a space of one volume */
  SPACE_UNUSED_REUSE_ID = 5, /* "reuse_1" */
  SPACE_UNUSED_SSD_CACHE = 6 /* "ssd_1" */
};

TEBO_API_BEGIN

/* ======== Registry, tasks, names, creating and deleting ======== */

/* ---- Records ---- */

SPACE_INFO *TEBOSpaceInfoAlloc(void);
void TEBOSpaceInfoFree(SPACE_INFO *list);                                 /* with its groups and arrays */
int TEBOSpaceInfoPush(SPACE_INFO **list, SPACE_INFO *space);              /* appends */
SPACE_INFO *TEBOSpaceSplitFromList(SPACE_INFO **list, SPACE_INFO *space); /* takes it out; NULL: it isn't there */

int TEBOSpaceIsCrashed(const SPACE_INFO *space); /* each 1 or 0 */
int TEBOSpaceIsDegrade(const SPACE_INFO *space);
int TEBOSpaceIsNormal(const SPACE_INFO *space);
int TEBOSpaceIsActing(const SPACE_INFO *space, int *task); /* a storage task works on it; its code, unless NULL */
int TEBOSpaceIsCrossEBox(PTLIBSZLIST disks);               /* they are not all in one place */

/* ---- Listing. The list starts as NULL and is released with TEBOSpaceInfoFree ---- */

int TEBOSpaceInfoEnum(int referenceTypes, SPACE_INFO **list); /* SPACE_REF_... joined. Their number, or -1 */
int TEBOSpaceInfoFilter(const SPACE_FILTER *filter, SPACE_INFO **list);
int TEBOSpaceInfoGet(const char *path, SPACE_INFO **space); /* 1 with the record, 0 there is none, -1 */
/* The first record of a list that matches: 1 or 0, -1 without a filter. found may be NULL. */
int TEBOSpaceInfoSearch(SPACE_INFO *list, const SPACE_FILTER *filter, SPACE_INFO **found);
int TEBOSpaceFilterMatch(const SPACE_FILTER *filter, const SPACE_INFO *space); /* 1 or 0 */

/* ---- The mapping file, which says what spaces there are ---- */

int TEBOSpaceMapFileDump(void); /* finds them out anew, from arrays, groups and disks. Their number, or -1 */
int TEBOSpaceMapFileParse(const char *path, SPACE_INFO **list); /* appends them as written; their number, or -1 */
int TEBOSpaceTmpFolderCreate(void);                             /* "/tmp/space", where it and the files of tasks are */

/* ---- Storage tasks ---- */

SPACE_BUILD_FILE_OBJ *TEBOSpaceBuildFileObjAlloc(void);
int TEBOSpaceBuildFileObjInit(int sequence, int task, int step, const char *path, int spaceType, int deviceType,
                              SPACE_BUILD_FILE_OBJ *object);
void TEBOSpaceBuildFileObjPush(SPACE_BUILD_FILE_OBJ **list, SPACE_BUILD_FILE_OBJ *object); /* behind the head */
void TEBOSpaceBuildFileObjFree(SPACE_BUILD_FILE_OBJ *list);
/* Announces a task to all processes, tells how far it is, and ends it. */
int TEBOSpaceBuildFileSet(const SPACE_BUILD_FILE_OBJ *task);
int TEBOSpaceBuildFileUpdate(int step, const char *device, SPACE_BUILD_FILE_OBJ *task); /* the device may be NULL */
int TEBOSpaceBuildFileRemove(const SPACE_BUILD_FILE_OBJ *task);
/* Lists the tasks whose processes are alive, into a head that holds NULL. */
int TEBOSpaceBuildFileGet(SPACE_BUILD_FILE_OBJ **tasks);
SPACE_BUILD_FILE_OBJ *TEBOSpaceBuildFileSearch(SPACE_BUILD_FILE_OBJ *list, const SPACE_BUILD_FILE_SEARCH *search);

/* ---- Names ---- */

/* Appends free names of a kind, SPACE_UNUSED_...: count them, there may be fewer than wanted. */
int TEBOSpacePathUnusedGet(int kind, int count, PTLIBSZLIST *names);
int GetUnusedReuseSpaceID(char *id, int size);
char *TEBOSpaceUUIDGet(const SPACE_INFO *space); /* released with free(); NULL when it has none */
/* What people know it by: a number, or the name of a LUN. A crashed volume has another number, but with the flag. */
int TEBOSpaceUIIDGet(const SPACE_INFO *space, int flag, char *id, int size);
int TEBOSpaceUIStrIdentityGet(const SPACE_INFO *space, char *id, int size);
int TEBOSpaceFilePathGen(const char *prefix, const char *spacePath, char *path, int size); /* "/tmp/x.vg1.volume_1" */
int TEBOSpacePoolPathParse(const char *poolPath, LVM_PATH *path);
int TEBOSpaceRAIDPathEnum(const SPACE_INFO *space, PTLIBSZLIST *paths); /* appends; how many, or -1 */
SPACE_INFO *TEBOSpace1bayVolAlloc(void); /* the volume of a model without RAID; NULL on others */

/* ---- What can be done. 1 or 0. The limit, unless NULL, gets how many disks it takes ---- */

int TEBOSpaceCanDo(int task, const SPACE_INFO *space, SPACE_DISK_LIMIT *limit); /* -1 without a space */
int TEBOSpaceIsRAIDCanDo(int task, const RAID_INFO *raid, SPACE_DISK_LIMIT *limit);
void TEBOSpaceRAIDLimitCount(int level, SPACE_DISK_LIMIT *limit); /* the disks that an array of a level can have */
int TEBOSpaceRAIDGroupSplitUnit(void);                            /* disks in a group on this model */
int RAIDBuildStatusAllNormal(void);                               /* 0 when no space is busy, 1 when one is, -1 */

/* ---- Creating and deleting ---- */

/* Makes a space out of disks, all that is on them is lost, or a volume in a pool. The buffer gets the device to use. What
 * a failure leaves is taken apart again. */
int TEBOSpaceCreate(const SPACE_CREATE_INPUT *input, char *path, int size);
int TEBOSpaceDelete(const char *path); /* 0, also when there is no such space */
int TEBOSpaceDeleteByInfo(SPACE_INFO *space);
int TEBOSpaceDD(const char *device, int read); /* reads a device to its end, or overwrites it */

SPACE_MULTI_DISKGROUP_IN *TEBOSpaceMultiDiskGroupInAlloc(void);
/* Appends; the list's head. */
SPACE_MULTI_DISKGROUP_IN *TEBOSpaceMultiDiskGroupInPush(SPACE_MULTI_DISKGROUP_IN *group,
                                                        SPACE_MULTI_DISKGROUP_IN *list);
void TEBOSpaceMultiDiskGroupInFree(SPACE_MULTI_DISKGROUP_IN *list, void (*freeTarget)(void *)); /* may be NULL */

/* ======== Locks, what is written on the disks, disks and partitions ======== */

/* ---- Locks of storage actions, given back when their holder ends. A process that takes one twice waits for itself ---- */

extern const SPACE_LOCK_FILE rgLockFile[];
const char *TEBOLockFileGet(int bit); /* NULL when there is none */
/* Takes a lock. Its id, or -1: after so many seconds with the error kErrTimeout. Negative seconds wait without limit. */
int TEBOSpaceLock(int bit, int seconds);
void TEBOSpaceUnLock(int lock);
/* Takes all locks of a mask, in an order that all processes share, or none of them. */
int TEBOSpaceLockMulti(int bits, int seconds, int *locks, int size);
void TEBOSpaceUnLockMulti(int *locks, int size);
int TEBOSpaceLockGet(const char *path, SPACE_LOCK_STATE *state); /* by the path of the lock's file */
int TEBOSpaceLockDel(const char *path);

/* Around storage actions for which the system's services must be stopped (SPACE_SERVICE_STOP before, _START after). The
 * lock's id, or -1; the decision is 1 when the caller must stop or start them now, 2 when other actions hold them stopped.
 * Then the lock is released with the same action. */
int TEBOSpaceLockService(int action, int *decision);
void TEBOSpaceServiceUnLock(int lock, int action);

/* ---- Super blocks ---- */

TEBO_BLOCK *TEBOSpaceBlockAlloc(void);
void TEBOSpaceBlockFree(TEBO_BLOCK *block);
void TEBOSpaceBlockClean(TEBO_BLOCK *block);
int TEBOSpaceBlockIsValid(const TEBO_BLOCK *block, PTLIBSZLIST raidUuids); /* 1 when it names one of the arrays; 0 */

/* 1 with the block, 0 when there is none, -1 when that can't be told. */
int TEBOSpaceDiskBlockGet(const char *disk, TEBO_BLOCK *block);
int TLIBSpaceDiskBlockGetByOffset(const char *disk, uint64_t offset, TEBO_BLOCK *block); /* at byte 512000 or 20480 */
int TEBOSpaceRAIDBlockGet(const RAID_INFO *raid, TEBO_BLOCK *block);
int TEBOSpaceBlockGet(const SPACE_INFO *space, TEBO_BLOCK *block);

/* These go on behind a disk that fails, and then give -1. */
int TEBOSpaceDiskBlockSet(PTLIBSZLIST disks, const TEBO_BLOCK *block);
int TEBOSpaceDiskBlockRemove(PTLIBSZLIST disks);
int TEBOSpaceBlockSet(const SPACE_INFO *space, const TEBO_BLOCK *block);
int TEBOSpaceBlockRemove(const SPACE_INFO *space);

int TEBOSpaceBlockInit(const SPACE_BLOCK_INIT_IN *request, TEBO_BLOCK *block);
int TEBOSpaceBlockUpdate(const SPACE_BLOCK_UPDATE_IN *request); /* on all disks, after a change of the arrays */

/* Gives a space a new reference ("/volume2", a LUN's name), with dump also in the mapping file. The record gets it, too, and
 * the new path of a volume in a pool. */
int TEBOSpaceReferencePathChg(SPACE_INFO *space, const char *reference, int dump);
/* Makes an unused space one of another type, or back. */
int TEBOSpaceReferencePathUpdate(SPACE_INFO *space, int referenceType, const char *reference);

/* ---- What a pool knows of its volumes: "volume_1" has a description, "iscsi_0" the name of its LUN ---- */

int TEBOSpacePoolMetaCreate(const char *vgPath);
int TEBOSpacePoolMetaAdd(const char *vgPath, const char *key, const char *value); /* kErrKeyExists: the key exists */
int TEBOSpacePoolMetaSet(const char *vgPath, const char *key, const char *value); /* 0 also when there is no such key */
int TEBOSpacePoolMetaDelete(const char *vgPath, const char *key);                 /* the same */
/* Writes what the query lacks into the buffer; nothing when there is no such record. */
int TEBOSpacePoolMetaGet(const char *vgPath, const SPACE_POOL_META_QUERY *query, char *buffer, size_t size);
int TEBOSpacePoolMetaEnum(const char *vgPath, PTLIBSZHASH *records); /* adds all to the hash */

/* The store, open for several operations. The flags are those of open(). */
int TEBOSpacePoolMetaOpen(const char *vgPath, int flags, SPACE_POOL_META *store,
                          SPACE_POOL_META_OPERATIONS *operations);
int TEBOSpacePoolMetaInit(const char *vgPath, int flags, SPACE_POOL_META *store); /* for a new header */
void TEBOSpacePoolMetaClose(SPACE_POOL_META *store);
int TEBOSpacePoolMetaHeaderRead(int fd, SPACE_POOL_META_HEADER *header); /* both at the file's position */
int TEBOSpacePoolMetaHeaderSet(const SPACE_POOL_META *store);

/* ---- Logical volumes of a pool. Changes take SPACE_LOCK_VG: its holder can't call them ---- */

int TEBOSpacePoolLvNameGet(const SPACE_POOL_LV_NAME_IN *request, char *name, size_t size);
/* What a volume carries, by its name. 0 with nothing set for the pool's own store. */
int TEBOSpacePoolLvNameParse(const SPACE_POOL_LV_PARSE_IN *request, char *reference, size_t size, int *referenceType);
int TEBOSpacePoolLvAdd(const SPACE_POOL_LV_ADD_IN *request, char *lvPath, size_t size);
int TEBOSpacePoolLvDelete(const char *vgPath, const char *lv); /* a path or a name; one that is in use stays */
int TEBOSpacePoolLvExpand(const char *vgPath, const char *lv, uint64_t mebibytes); /* the new size */

/* ---- What people call a space ---- */

SPACE_META *TEBOSpaceMetaAlloc(void);
void TEBOSpaceMetaFree(SPACE_META *list);
int TEBOSpaceMetaPush(SPACE_META **list, SPACE_META *meta);                                     /* appends */
int TEBOSpaceMetaSearch(const SPACE_META_FILTER *filter, SPACE_META *list, SPACE_META **found); /* 1 or 0 */
int TEBOSpaceMetaEnum(const SPACE_META_FILTER *filter, SPACE_META **list); /* their number; either may be NULL */
int TEBOSpaceMetaGet(const char *path, SPACE_META **meta);                 /* kErrSectionAbsent: there is none */
int TEBOSpaceMetaSet(const SPACE_INFO *space, const SPACE_META *meta);     /* on the disks, too */
int TEBOSpaceMetaRemove(const SPACE_INFO *space);
int TEBOSpaceMetaUpdate(const SPACE_INFO *space, const SPACE_META *meta); /* what is not empty */
int TEBOSpaceMetaRegister(const char *path, const SPACE_META *meta);      /* kErrSection: there is one */
int TEBOSpaceMetaUnregister(const char *path);
int TEBOSpaceMetaDump2File(const SPACE_META *list);
int TEBOSpaceMetaCanHaveReuseID(int referenceType, int isInPool); /* 1 or 0 */
int TEBOSpaceReuseIDParse(const char *text, int32_t *number);

/* ---- Disks of spaces ---- */

int TEBOSpaceDiskEnum(const SPACE_INFO *space, PTLIBSZLIST *disks); /* adds them, sorted; the list's count */
int TEBOSpaceDiskListContainerType(PTLIBSZLIST disks, SPACE_DISK_CONTAINER *places);
int TEBOSpaceDiskListSplitByLoc(PTLIBSZLIST disks, PTLIBSZLIST *internalDisks, PTLIBSZLIST *unitDisks);
int TEBOSpaceDiskLimitCheck(PTLIBSZLIST disks, const SPACE_DISK_LIMIT *limit);
uint64_t TEBOSpaceDiskReservedSizeGet(const SPACE_DISK_RESERVE *request);          /* 0 on failure */
int TEBOSpaceDiskSizeEnum(PTLIBSZLIST disks, int layout, SPACE_DISK_SIZE **sizes); /* their number; free() the array */
int TEBOSpaceDevSizeGet(const char *path, uint64_t *bytes);

/* Whether disks must be refused: 0 means that they may be taken, 1 and -1 that they may not. Mind the names of the last two:
 * they answer 1 when a disk is TOO SMALL, 0 when all are large enough. */
int TEBOSpaceDiskIsInUse(PTLIBSZLIST disks); /* 1: a space has one of them */
int TEBOSpaceDiskIsSizeEnough(const SPACE_INFO *space, PTLIBSZLIST disks);
int TEBOSpaceDiskIsSizeEnoughForAction(int task, const SPACE_INFO *space, PTLIBSZLIST disks);

/* How large a disk that joins a space must be, and may be (0: any size), in bytes. */
int TEBOSpaceMinDiskSizeGet(const SPACE_MIN_SIZE_INPUT *request, uint64_t *bytes);
int TEBOSpaceMaxDiskSizeGet(const SPACE_INFO *space, uint64_t *bytes);

int TEBOSpaceDiskStatusGet(const SPACE_DISK_STATUS_INPUT *request, SPACE_DISK_STATUS *status);
/* 1 with its state when the disk is in the system arrays (NULL: read them), 0, -1. */
int TEBOSpaceDiskCheckSystemStatus(const char *disk, const RAID_SYSTEM *system, int *status);
/* 1 when the system partitions on a space's disks are sound or being mended, 0, -1. */
int TEBOSpaceCheckSystemStatus(const SPACE_INFO *space);

/* ---- Partitions to make ---- */

SPACE_PARTITION_LIST *TEBOSpacePartitionListAlloc(void);                                 /* one node */
int TEBOSpacePartitionListPush(SPACE_PARTITION_LIST **list, SPACE_PARTITION_LIST *node); /* appends */
void TEBOSpacePartitionListFree(SPACE_PARTITION_LIST *list);
int TEBOSpacePartitionLayoutCount(const SPACE_PARTITION_LIST *list);
int TEBOSpacePartitionDump2List(const SPACE_PARTITION_LIST *list, PTLIBSZLIST *paths); /* appends the devices' paths */

/* Plans the data partitions for the disks of a request; the list and the type (DATA_PART_...) are for the creation. */
int TEBOSpaceDiskDataPartitionPlan(const SPACE_DISK_INPUT *request, SPACE_PARTITION_LIST **list, int *type);
int TEBOSpaceDiskDataPartitionTypeGet(int deviceType, const RAID_INFO *raid, int *type);
int TEBOSpaceDiskDataPartitionLayoutGet(const SPACE_INFO *space, SPACE_DATA_PARTITION **partitions); /* as SizeEnum */
int TEBOSpaceDiskDataPartitionCreate(int type, const SPACE_PARTITION_LIST *list);
int TEBOSpaceDiskDataPartitionClean(
    const SPACE_PARTITION_LIST *list); /* what no array uses on the first node's disks */

/* Does all of it: plans, joins the disks to the system arrays, makes the partitions. At least one of the results is
 * asked for: the partitions' paths, or the list, which for a single array is one node. */
int TEBOSpaceDiskInit(SPACE_DISK_INPUT *request, PTLIBSZLIST *partitions, SPACE_PARTITION_LIST **list);
int TEBOSpaceDiskSysPartitionCreateAndJoin(PTLIBSZLIST disks, int layout);
int TEBOSpaceDiskSysPartitionSelectAndCreate(void); /* -1 */

/* 1 with the partitions on a flexible space's disks that its arrays could take, 0, -1. */
int TEBOSpaceVXRUnusedPartitionGet(const SPACE_INFO *space, PTLIBSZLIST partitions, SPACE_PARTITION_LIST **list);
int TLIBSpaceDiskPartitionGet(const SPACE_INFO *space, int *layout); /* the newest layout among its disks */

TEBO_API_END
#endif
