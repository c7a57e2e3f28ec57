/* Storage spaces that change while they are in use: they get more disks, new disks for lost ones, or another RAID level.
 * What is on them stays.
 *
 * A change that was cut off, by a power failure or the end of its process, goes on when it is asked for again with the
 * same disks. Where it lacks only the growth, because its disks are at work already, TEBOSpaceExpandUnalloc finishes it.
 * Functions return 0 or -1 unless told otherwise. */
#ifndef TEBOSDK_SPACECHANGE_H
#define TEBOSDK_SPACECHANGE_H

#include <tebosdk/space.h>

/* The array that a group of disks joins. */
typedef struct SPACE_MULTI_RAID_ADDDISK_IN {
  int isNew;
  char mdPath[64]; /* of one that exists; for a new one it may be empty */
} SPACE_MULTI_RAID_ADDDISK_IN;

typedef struct SPACE_ADD_DISK_INPUT {
  SPACE_INFO *space;
  RAID_INFO *raid;
  PTLIBSZLIST disks;
  int spares;         /* of the added disks */
  uint64_t mebibytes; /* the new size of a logical volume in a pool; 0: the whole pool */
  SPACE_MULTI_DISKGROUP_IN *groups;
  SPACE_PROGRESS_CALLBACK progress; /* or NULL */
} SPACE_ADD_DISK_INPUT;

/* A step that brings new partitions into the arrays of a space. */
typedef struct SPACE_RAID_ACTION {
  char mdPath[64]; /* of a new array: a free one */
  int level;
  int action; /* SPACE_TASK_...: _CREATE, _REPAIR, _ADD_DISK, _ADD_MIRROR or _RAID1_TO_RAID5 */
  PTLIBSZLIST devices;
  int unused;
  uint64_t size; /* of each device, in sectors */
  struct SPACE_RAID_ACTION *next;
} SPACE_RAID_ACTION;

/* A mirror that becomes a RAID 5 of two disks. */
typedef struct SPACE_RAID5_MIGRATION {
  SPACE_INFO *space;
  RAID_INFO *raid;
  const char *first, *second;       /* its members; the second may be a new one */
  SPACE_PROGRESS_CALLBACK progress; /* or NULL */
} SPACE_RAID5_MIGRATION;

typedef struct SPACE_UNUSED_DEPLOY_INPUT {
  const char *path;
  const char *reference; /* the new one, "/volume2" or a LUN's name */
  SPACE_INFO *space;     /* NULL: look it up by the path */
  int referenceType;     /* the new one */
} SPACE_UNUSED_DEPLOY_INPUT;

#define SPACE_TASK_UNFINISHED 22 /* for an estimate: what TEBOSpaceExpandUnfinishedVXR would give */

typedef struct SPACE_SIZE_ESTIMATE_INPUT {
  char path[128]; /* of the space, where there is no record */
  int protection; /* of a new flexible space: how many disks may fail, 1 or 2 */
  int spares;
  int task;       /* SPACE_TASK_... */
  int deviceType; /* of a new space; else 0, or what takes the place of the record's own */
  int level;      /* of a new space */
  PTLIBSZLIST disks;
  SPACE_INFO *space; /* or NULL */
  SPACE_MULTI_DISKGROUP_IN *groups;
} SPACE_SIZE_ESTIMATE_INPUT;

/* What else a task does: bits. */
enum { SPACE_SIZE_GROWS = 1, SPACE_SIZE_RAID5 = 2 /* a mirror becomes one */ };

/* Whether a space can tell its disks which blocks are free. */
enum {
  SPACE_TRIM_NO = 1,
  SPACE_TRIM_UNSAFE = 2, /* the parity may not fit the freed blocks: not all disks read them as zeroes */
  SPACE_TRIM_YES = 3
};

TEBO_API_BEGIN

/* ---- Changing a space. All return when the arrays are in sync again. The progress callback gets the steps 1 (it starts),
 * 3 (a mirror is added), 4 (arrays are rebuilt, or have grown on their own disks), 5 (arrays are reshaped), 8 and 9
 * (whatever uses the space should let go of it, and may use it again), 10 and 11 (a mirror becomes a RAID 5, and has).
 * -1 with kErrLostBlocks: all of it is done, but disks had sectors that can't be read, and what was there is lost ---- */

int TEBOSpaceExpand(const SPACE_ADD_DISK_INPUT *request);        /* by disks; a volume in a pool to a new size */
int TEBOSpaceExpandUnalloc(const SPACE_ADD_DISK_INPUT *request); /* over what its disks have free */
int TEBOSpaceExpandUnfinishedVXR(const SPACE_ADD_DISK_INPUT *request, int unused);
int TEBOSpaceRepair(const SPACE_ADD_DISK_INPUT *request);
int TEBOSpaceMigrate(const SPACE_ADD_DISK_INPUT *request, int task); /* SPACE_TASK_ADD_MIRROR to _RAID5_WITH_SPARE */

/* Gives an unused space its use, or takes it away again. The buffer, which may be NULL, gets the device to use. */
int TEBOSpaceUnusedRAIDDeploy(const SPACE_UNUSED_DEPLOY_INPUT *request, char *path, int size);
int TEBOSpaceUnusedRAIDUnDeploy(const SPACE_UNUSED_DEPLOY_INPUT *request, char *path, int size);

int IsAddDiskInputValid(int task, const SPACE_ADD_DISK_INPUT *request); /* 1 or 0. No disk is touched */
int TEBOSpaceVXRDiskProtectGet(
    const SPACE_INFO *space); /* how many disks of a flexible space may fail: 0 to 2, or -1 */

/* ---- Planning ---- */

SPACE_RAID_ACTION *TEBOSpaceRAIDActionAlloc(void);
void TEBOSpaceRAIDActionPush(SPACE_RAID_ACTION **list, SPACE_RAID_ACTION *action); /* behind the head */
void TEBOSpaceRAIDActionFree(SPACE_RAID_ACTION *list);

/* What brings planned partitions into the arrays of a flexible space, to repair it (SPACE_TASK_REPAIR) or to let it grow
 * (_ADD_DISK). It looks at the records alone and changes nothing but the plan: what existing arrays take is taken out. */
int TEBOSpaceRAIDActionDecide(int task, const SPACE_INFO *space, SPACE_PARTITION_LIST *plan,
                              SPACE_RAID_ACTION **actions);

/* The size in bytes that a space will have after a task, by the plan that the task follows. No disk is touched. The flags,
 * SPACE_SIZE_..., may be NULL. */
int TEBOSpaceSizeEstimate(const SPACE_SIZE_ESTIMATE_INPUT *input, uint64_t *size, int *flags);

/* ---- Requests ---- */

/* The target of a group of disks: a new array, or the one of this path. */
SPACE_MULTI_RAID_ADDDISK_IN *TEBOSpaceMultiRAIDAddDiskInAlloc(const char *mdPath, int isNew);
void TEBOSpaceMultiRAIDAddDiskInFree(SPACE_MULTI_RAID_ADDDISK_IN *target);

/* ---- Scrubbing: the driver reads all stripes and mends the parity that doesn't fit ---- */

int TEBODoDataScrubbing(const RAID_LIST *raids);           /* 1 when it runs on all with parity, 0 */
int TEBOCancelDataScrubbing(const RAID_LIST *raids);       /* 1 when nothing runs on any, 0 */
int TEBOSpaceIsNeedDataScrubbing(const SPACE_INFO *space); /* 1 when one was cut off, 0 */
int TEBOSpaceRebuildTrigger(const SPACE_INFO *space);      /* the same on arrays of every level */

/* ---- TRIM. The key is the caller's name for a volume ---- */

int TEBOSpaceTrimSupport(const SPACE_INFO *space, int *answer);        /* SPACE_TRIM_... */
int TEBOSpaceTrimEnableGet(const char *key, int *enabled, int *value); /* 0 and -1 when it isn't enabled */
int TEBOSpaceTrimEnableSet(const char *key, int enable, long value);

TEBO_API_END
#endif
