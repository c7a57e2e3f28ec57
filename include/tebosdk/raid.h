/* Software RAID: what the md driver, its attributes and the superblocks tell about arrays, and the operations on them.
 *
 * /dev/md0 holds the system and /dev/md1 the swap space, both on the first partitions of the internal disks; data arrays
 * have higher numbers. Queries give a snapshot: read again while something runs. */
#ifndef TEBOSDK_RAID_H
#define TEBOSDK_RAID_H

#include <linux/major.h>
#include <linux/raid/md_u.h>
#include <stdint.h>
#include <tebocore.h>
#include <tebosdk/api.h>

/* Levels, as bits that can be joined to a mask. */
enum { RAID_0 = 1, RAID_1 = 2, RAID_5 = 4, RAID_6 = 8, RAID_10 = 16, RAID_LINEAR = 32 };

/* The state of an array. */
enum { RAID_NORMAL = 1, RAID_DEGRADED = 2, RAID_CRASHED = 4 };

/* The state of a member. */
enum {
  RAID_DISK_IN_SYNC = 1,
  RAID_DISK_FAULTY = 2,
  RAID_DISK_ERROR = 4,
  RAID_DISK_REBUILDING = 8, /* a spare that holds a slot */
  RAID_DISK_SPARE = 16,
  RAID_DISK_ABSENT = 32 /* for the system arrays: no member */
};

typedef struct RAID_DISK {
  char path[128];
  int status; /* RAID_DISK_... */
  int slot;   /* -1 for none */
  struct RAID_DISK *next;
} RAID_DISK;

typedef struct RAID_REBUILD {
  int state; /* 0 nothing runs; 1 running; 2 running, nothing done yet */
  uint64_t done, total;
} RAID_REBUILD;

typedef struct RAID_INFO {
  int number;
  char path[128];
  char uuid[64]; /* empty until asked for with RAIDUUIDGet */
  int level;     /* 0 for one that this library doesn't use */
  int majorVersion, minorVersion;
  int status; /* RAID_NORMAL, RAID_DEGRADED or RAID_CRASHED */
  RAID_REBUILD rebuild;
  uint64_t size;          /* in bytes */
  uint64_t componentSize; /* what each member contributes; 0 for RAID 0 and linear */
  int raidDisks, activeDisks, spareDisks;
  RAID_DISK *disks;
} RAID_INFO;

/* The first record pushed stays the head, later ones follow it, the newest first. */
typedef struct RAID_LIST {
  RAID_INFO *info;
  struct RAID_LIST *next;
  int references; /* of the head */
} RAID_LIST;

typedef struct RAID_SEARCH_COND {
  const char *key;
  const int *rebuilding; /* 0 or 1; NULL: not asked */
  const int *partition;  /* of the array's first member; NULL: not asked */
  int mode;              /* the key is 1 an array's path, 2 a disk that must be a member */
} RAID_SEARCH_COND;

typedef struct RAID_SB {
  int majorVersion, minorVersion;
  char uuid[64];
  char mdPath[64];
  int level;
  int raidDevices;
  int role; /* the slot; -1 for a spare */
  int events;
} RAID_SB;

typedef struct RAID_SB_LIST {
  RAID_SB *sb;
  struct RAID_SB_LIST *next;
} RAID_SB_LIST;

typedef struct RAID_SYSTEM {
  RAID_INFO *root, *swap;
} RAID_SYSTEM;

typedef struct RAID_SB_VERSION {
  int major, minor;
} RAID_SB_VERSION;

typedef struct RAID_CREATE_INFO {
  const char *path;
  const RAID_SB_VERSION *version; /* of the superblock; NULL: 1.2 */
  int level;
  int spares;
  int raidDevices;        /* without the spares; those that the list lacks are left out at first */
  uint64_t componentSize; /* in bytes; 0: as large as the devices allow */
  PTLIBSZLIST devices;
  int resync; /* 0: the array may count as in sync at once where that is sound */
} RAID_CREATE_INFO;

typedef struct RAID_ASSEMBLE_INFO {
  const char *path;
  const char *uuid; /* or NULL */
  int force;
  PTLIBSZLIST devices;
} RAID_ASSEMBLE_INFO;

TEBO_API_BEGIN

/* ---- Records ---- */

RAID_INFO *RAIDInfoAlloc(void);
void RAIDInfoFree(RAID_INFO *info); /* with its members */
RAID_INFO *RAIDInfoDup(const RAID_INFO *info);
RAID_DISK *RAIDDiskListAlloc(void);
void RAIDDiskListFree(RAID_DISK *list);
void RAIDDiskListPush(RAID_DISK **list, RAID_DISK *disk); /* in front */
int RAIDDiskListGet(const char *mdPath, RAID_DISK **list);
/* 1 with the member on the same disk, whatever the partition; 0 when there is none; -1. */
int RAIDDiskListSearch(RAID_DISK *list, const char *path, RAID_DISK **found);
int RAIDDiskCount(const RAID_DISK *list, int statusMask);

int RAIDListPush(RAID_LIST **list, RAID_INFO *info);
int RAIDListCount(const RAID_LIST *list);
void RAIDListFree(RAID_LIST *list); /* with its records, unless somebody else still holds the list */
int RAIDListSearch(const RAID_LIST *list, const RAID_SEARCH_COND *condition, RAID_INFO **found); /* 1, 0 or -1 */

/* ---- Arrays ---- */

int RAIDInfoGet(const char *mdPath, RAID_INFO **info); /* 1 with a new record; 0 when it does not run; -1 */
int RAIDInfoEnum(RAID_LIST **list);                    /* their number; the list is NULL when there are none */
int RAIDPathEnum(PTLIBSZLIST *paths);
int RAIDIsDetected(const char *mdPath); /* 1 when it runs, 0 when not, -1 */
/* From the driver's counts alone. It doesn't know which copies of a RAID 10 are left: RAIDIoctlStatus and RAIDInfoGet do. */
int RAIDStatusDecide(const mdu_array_info_t *array, const RAID_DISK *disks, int *status);
int RAIDParityDiskCount(int level, int disks); /* how many disks may fail */

/* Single facts of an open array. 0 or -1. */
int RAIDIoctlInfo(int fd, mdu_array_info_t *array);
int RAIDIoctlSize(int fd, uint64_t *bytes);
int RAIDIoctlStatus(int fd, int *status);
int RAIDRebuildStatusGet(int fd, RAID_REBUILD *rebuild);
uint64_t get_component_size(int fd); /* in sectors; 0 when it can't be read */

/* What a running sync does: 0 idle, 1 frozen, 2 reshape, 3 resync, 4 check, 5 repair, 6 recover. */
int RAIDSyncStatusGet(int number, int *action);
int RAIDRebuildProgressCalculate(PTLIBSZLIST mdPaths, uint64_t *done, uint64_t *total);
int RAIDRebuildingWait(const char *mdPath, int statusMask); /* until nothing runs and the status is one of these */
int RAIDRebuildingMultiWait(PTLIBSZLIST mdPaths);           /* until all are normal */

/* ---- Members, UUIDs and superblocks ---- */

int RAIDIsDiskBelongTo(RAID_INFO *info, int partition, const char *disk); /* 1 or 0 */
int RAIDDiskIsUsedByRAID(const char *disk, int *number);                  /* 1 with the data array's number, 0, or -1 */
int RAIDUUIDGet(const char *mdPath, char *uuid, size_t size);             /* 1; 0 when the array does not run; -1 */
int RAIDSBGet(const char *device, RAID_SB *sb);                           /* 1; 0 without a superblock; -1 */
int RAIDSBEnum(PTLIBSZLIST devices, RAID_SB_LIST **list); /* how many were read; the list only when all were */
int RAIDSBPush(RAID_SB_LIST **list, RAID_SB *sb);
void RAIDSBEnumFree(RAID_SB_LIST *list);
void RAIDScanFree(RAID_SB_LIST *node); /* one node and its record */

/* ---- Sizes ---- */

int RAIDSizeLimitGet(uint32_t *kibibytes);                      /* 1 when the members' size is limited, else 0 */
int RAIDExpansible(const RAID_INFO *info, uint64_t *kibibytes); /* 1 with the new component size; 0; -1 */
int RAIDSizeUnallocGet(const RAID_INFO *info, uint64_t *bytes); /* the array's size after growing; 1, 0 as it is, -1 */
int RAIDReservedSizeGet(const RAID_INFO *info);                 /* bytes of each member beside its component size */
int RAIDMdStripeSizeGet(const char *mdPath);                    /* of the full stripe, in KiB; 0 without stripes; -1 */

/* ---- The system arrays ---- */

int RAIDSystemGet(RAID_SYSTEM *system);
void RAIDSystemFree(RAID_SYSTEM *system);
/* 1 when the disk is a member of either array, 0 when of neither, -1. */
int RAIDSystemDiskStatusDetailGet(const RAID_SYSTEM *system, const char *disk, int *rootStatus, int *swapStatus);
int RAIDSystemDiskStatusGet(const RAID_SYSTEM *system, const char *disk, int *status); /* 1 normal, 2 damaged, 32 */
int RAIDSystemAdd(const char *disk); /* joins the disk's first partitions to the arrays */
int RAIDSystemRepair(const RAID_SYSTEM *system, const char *disk);
int TLIBRaidSwapDiskSet(PTLIBSZLIST add, PTLIBSZLIST remove); /* either may be NULL */

/* Prepares a disk for use (1), with system and data partitions, or removes all its partitions (2). */
int RAIDDiskInit(const char *disk, int mode);

/* ---- Changing arrays. 0 or -1 ---- */

int RAIDCreate(const RAID_CREATE_INFO *request);
int RAIDAssemble(const RAID_ASSEMBLE_INFO *request); /* 0 once the tool has run: look at the array afterwards */
int RAIDAssembleByInfo(const RAID_INFO *info);
int RAIDStop(const char *mdPath);
int RAIDRemove(const RAID_INFO *info); /* stops it and wipes its superblocks */
int RAIDRemoveMultiple(PTLIBSZLIST mdPaths);
int RAIDSBClean(const char *device);
int RAIDSBCleanByUUID(void *unused, const char *uuid); /* on all disks but those on USB and eSATA: they may be copies */
/* The same on disks that are no members of the array any more, unless it lacks one. Before the array gets another size, level or
 * number of disks: afterwards it wouldn't start beside them. */
int RAIDSBCleanFormer(const char *mdPath);
int TLIBRaidCheckActive(const char *mdPath); /* 1 when the array is clean, 0, -1 */

int RAIDAdd(const char *mdPath, const char *device); /* the device is filled whole, also when it was a member before */
int RAIDAddRobustCheck(const char *mdPath, const char *device); /* refuses a device that is too small */
int RAIDRemoveDisk(const char *mdPath, const char *device, int faultFirst);
int RAIDDevCountChange(const char *mdPath, int added);
int RAIDMigrate2RAID6(const RAID_INFO *info, PTLIBSZLIST devices);
/* To a new component size; 0: as large as possible. A write-intent bitmap goes, and can come back when all is in sync. */
int RAIDExpand(const char *mdPath, uint64_t kibibytes);

/* ---- Tuning ---- */

int TEBORAIDMdStripeCacheSizeSet(const char *mdPath, int pages);
int TEBORAIDMdStripeCacheSizeGet(const char *mdPath); /* pages, or -1 */
int TEBORAIDStripeCacheTune(void);
int RAIDBadSectorRemap(const char *mdPath, int on);
int RAIDEnableRMW(const char *mdPath, int enable); /* 1 written, 0 nothing to do, -1 */
int RAIDEnableRMWMultiple(const RAID_LIST *list, int enable);
int RAIDAllowRMWSet(const char *mdPath);
int RAIDAllowRMWRemove(const char *mdPath);
int RAIDAllowRMWCheck(const char *mdPath); /* 1 or 0 */

/* The marker of a data scrubbing that a restart is to go on with. */
int RAIDGenDataScrubbingFilePath(const char *path, char *marker, size_t size);
int RAIDSetDataScrubbing(const char *mdPath);
int RAIDRemoveDataScrubbing(const char *path);

TEBO_API_END
#endif
