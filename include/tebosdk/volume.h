/* Volumes: where they are mounted, how large and how full they are, and mounting, making and removing them.
 *
 * An internal volume is mounted at "/volume1", an external disk at "/volumeUSB1/usbshare1-1" or
 * "/volumeSATA/satashare". Any path below tells which volume holds it. */
#ifndef TEBOSDK_VOLUME_H
#define TEBOSDK_VOLUME_H

#include <stddef.h>
#include <stdint.h>
#include <tebosdk/api.h>
#include <tebosdk/disk.h>
#include <tebosdk/plugin.h>
#include <tebosdk/space.h>

/* Kinds of volumes, as bits that can be joined to a mask. */
enum {
  VOLUME_INTERNAL = 1, /* also its snapshots, "/volume1.snap_2" */
  VOLUME_X = 2,        /* "/volumeX1" */
  VOLUME_USB = 4,
  VOLUME_SATA = 8,
  VOLUME_GLUSTER = 64 /* "/volumeGluster1" */
};

/* Where the disks of a volume are, as bits that can be joined to a mask. */
enum { VOLUME_LOC_INTERNAL = 1, VOLUME_LOC_EUNIT = 2, VOLUME_LOC_USB = 4, VOLUME_LOC_ESATA = 8 };

/* What encloses the disks of a volume. */
enum { VOLUME_CNR_CROSS = 1, VOLUME_CNR_INTERNAL = 2, VOLUME_CNR_EUNIT = 4, VOLUME_CNR_NONE = 8 };

typedef struct VOLUME_PATH_INFO {
  char root[128]; /* where the volume is mounted */
  int type;       /* VOLUME_INTERNAL, ... */
} VOLUME_PATH_INFO;

/* One volume, mounted or not. */
typedef struct MOUNT_VOL_INFO {
  int number;
  int type;      /* VOLUME_INTERNAL, ... */
  int container; /* VOLUME_CNR_... */
  int fsType;    /* FS_TYPE; -1 when not mounted */
  char device[32];
  int mounted;
  char path[32]; /* where it is mounted, or belongs */
  uint64_t free; /* bytes for ordinary users */
  uint64_t total;
  int writable;
  struct MOUNT_VOL_INFO *next;
} MOUNT_VOL_INFO;

/* What a record must be; NULL stands for any. */
typedef struct MOUNT_VOL_FILTER {
  const int *writable; /* 0 or 1 */
  const int *types;    /* a mask */
  const char *path;
} MOUNT_VOL_FILTER;

/* A line of the volume table, which lists the volumes that belong to this machine. */
typedef struct VOLUME_TABLE_ROW {
  char device[128];
  char path[128];
  int status;    /* 1 normal, 2 crashed */
  int task;      /* 1 none, 2 being built */
  int container; /* VOLUME_CNR_... */
  int location;  /* VOLUME_LOC_... */
  struct VOLUME_TABLE_ROW *next;
} VOLUME_TABLE_ROW;

/* Chooses rows: 0 keeps one, 1 drops it, 2 keeps it and stops, 3 gives up. */
typedef struct VOLUME_TABLE_SELECTOR {
  int (*select)(const VOLUME_TABLE_ROW *row, void *context);
  void *context;
} VOLUME_TABLE_SELECTOR;

/* What a volume's file system allows, kept because it takes long to find out. */
typedef struct VOL_FS_CACHE {
  char *device;
  int expansible;
  int is64bit;
  struct VOL_FS_CACHE *next;
} VOL_FS_CACHE;

/* A mounted partition of an external disk. */
typedef struct EXT_PART_VOL_INFO {
  int number;      /* -1: the whole disk */
  uint64_t total;  /* in MiB */
  uint64_t used;   /* in MiB */
  int status;      /* 0 normal, 1 corrupt, 2 unreadable */
  char share[128]; /* the shared folder's name */
  char sharePath[128];
  char fsType[64]; /* "ntfs" */
  char name[64];   /* for people: "USB Disk 1 Partition 2" */
  char path[128];  /* where it is mounted */
  int mounted;
} EXT_PART_VOL_INFO;

enum { EXT_PARTS_MAX = 512 };

/* An external disk with its mounted partitions. */
typedef struct EXT_DISK_VOL_INFO {
  uint64_t size; /* in MiB */
  uint64_t unused;
  int status; /* 0 normal, 2 unreadable */
  int alsoUnused;
  int count;
  int number; /* of its shares; -1 unknown */
  char name[64];
  char *shares[EXT_PARTS_MAX]; /* the names in the records below */
  EXT_PART_VOL_INFO parts[EXT_PARTS_MAX];
} EXT_DISK_VOL_INFO;

/* The volume of an external disk. */
typedef struct USB_DISK_VOL_INFO {
  uint64_t total; /* in MiB */
  uint64_t used;  /* in MiB */
  int status;     /* 0 normal, 1 corrupt, 2 unreadable */
  char share[128];
  char sharePath[128];
  char fsType[64];
  char name[64];
  char path[128]; /* where it is mounted */
} USB_DISK_VOL_INFO;

TEBO_API_BEGIN

/* ---- Paths: only the text counts ---- */

/* The volume that holds a path. 0; -1 when none does. */
int VolumePathParseEx(const char *path, VOLUME_PATH_INFO *info);
/* Its number and its type. 1; 0 when the path is on no volume, or on a snapshot; -1. */
int VolumePathParse(const char *path, int numberAndType[2]);
/* Its number; 0 when there is none; -1 for NULL. */
int TEBOVolIDParse(const char *path);

/* ---- Volume records, in lists ---- */

MOUNT_VOL_INFO *TEBOMountVolInfoAlloc(void);
MOUNT_VOL_INFO *TEBOMountVolInfoInsert(MOUNT_VOL_INFO *list, MOUNT_VOL_INFO *record); /* in front; the new head */
void TEBOMountVolInfoFree(MOUNT_VOL_INFO *list);
int TEBOMountVolInfoCount(const MOUNT_VOL_INFO *list, const int *type); /* of exactly this type; NULL: all */
/* The first record that fits, or any for NULL. 1 or 0; found may be NULL. */
int TEBOMountVolInfoSearch(MOUNT_VOL_INFO *list, const MOUNT_VOL_FILTER *filter, MOUNT_VOL_INFO **found);
MOUNT_VOL_INFO *TEBOMountVolInfoSort(MOUNT_VOL_INFO *list); /* by number; the new head */

/* The volumes of this machine, sorted by number: those of the volume table, mounted or not. With single only one; with
 * flags 1 also those that serve a cluster file system. NULL when there are none, and on failure: only then the
 * error record has a code, if it was cleared before (TLIBCErrSetEx with 0). */
MOUNT_VOL_INFO *TEBOMountVolInfoEnum(int single, int flags);
/* The same, and behind them the external ones of the VOLUME_LOC_ mask. */
MOUNT_VOL_INFO *TEBOMountVolAllEnum(int single, int locations, int flags);
/* The volume that holds a path; info may be NULL. 0; -1 when there is none, or an external one is not mounted. */
int TEBOMountVolInfoGet(const char *path, MOUNT_VOL_INFO *info);
/* Appends a record for each row, in the order of the table. 0 or -1 */
int GetVolInfoListByVolTabList(MOUNT_VOL_INFO **list, const VOLUME_TABLE_ROW *rows, int single, int flags);
int TEBOVolumeIsUsedByGlusterFs(const char *volumePath); /* 1, 0 or negative */

/* ---- The volume table ---- */

/* Lists the rows that the selector keeps, the last line first; NULL when there are none. 0 or -1 */
int TLIBVolumeTableEnum(VOLUME_TABLE_ROW **rows, const VOLUME_TABLE_SELECTOR *selector);
void TLIBVolumeTableFree(VOLUME_TABLE_ROW *rows);
/* A selector that keeps the rows of a VOLUME_LOC_ mask; the context points to the mask, an int. */
int VolTabEnumSelector(const VOLUME_TABLE_ROW *row, void *locations);
int TLIBVolumeTableUpdate(void); /* after any change of the storage spaces. 0 or -1 */

/* ---- Questions ---- */

/* Why no volume can take some data. */
enum {
  VOLUME_IS_BUILDING = 1,
  VOLUME_NONE = 2,
  VOLUME_TOO_SMALL = 4,
  VOLUME_READ_ONLY = 8,
  VOLUME_NOT_MOUNTED = 16,
  VOLUME_CRASHED = 32
};

/* Finds a volume of at least this size. 1 and its record; 0 and the reasons of all volumes, joined; -1. With flags 1 also
 * those that serve a cluster file system are looked at. */
int VolumeAvailGet(uint64_t size, MOUNT_VOL_INFO *info, int *reasons, int flags);
int TEBOVolumeSupportLocGet(void);              /* the VOLUME_LOC_ mask of volumes that this model can have */
int TEBOVolumeIsWritable(const char *path);     /* whether its volume is: 1 or 0 */
int VolumeCreateTmpDir(const char *volumePath); /* "@tmp", where everybody may write. 0 or -1 */

VOL_FS_CACHE *TEBOVolFSCacheAlloc(void);
void TEBOVolFSCachePush(VOL_FS_CACHE **list, VOL_FS_CACHE *record);
void TEBOVolFSCacheFree(VOL_FS_CACHE *list);
int TEBOVolFSCacheSearch(const char **device, VOL_FS_CACHE *list, VOL_FS_CACHE **found); /* 1 or 0 */
int TEBOVolFSCacheEnum(const char **device, VOL_FS_CACHE **list); /* of all devices for NULL; how many */
int TEBOVolFSCacheDump(void);                                     /* finds out and keeps. 0; -1, also without volumes */

/* ---- Internal volumes. 0 or -1 ---- */

/* Makes the file system of a space, FS_TYPE or FS_DEFAULT, and mounts it; the second only makes it. */
int TEBOVolumeCreate(SPACE_INFO *space, int fsType);
int TEBOVolumeCreateFS(SPACE_INFO *space, int fsType);
int TEBOVolumeExpand(SPACE_INFO *space); /* the file system, after its space has grown */
/* What both do: command 1 makes, 2 expands, with more swap space for large ones. */
int TEBOVolManageWithTempDev(SPACE_INFO *space, int command, int fsType);

int VolumeMount(const char *device, const char *mountPoint);
int VolumeUnmount(const char *mountPoint);      /* a volume in use stays; a scrub is cancelled, and can be resumed */
int TEBOVolRemount(const char *path, int mode); /* 1 to write, 2 read-only */
void TEBOVolumeMountAll(void);                  /* of all spaces */
void TEBOVolumeUnmountAll(void);
int TEBOVolStopCGI(const char *volumePath); /* ends the copy of an iSCSI LUN from or to a volume */

/* Keeps everybody from writing to what a crashed space holds. With mode 0 services are stopped meanwhile and LUNs are
 * taken off; with another one a volume with LUNs stays as it is. 0, or VOLUME_CRASH_ bits, which the second logs. */
enum {
  VOLUME_CRASH_BAD_SPACE = 1,
  VOLUME_CRASH_WRITABLE = 2,
  VOLUME_CRASH_UNKNOWN_TYPE = 4,
  VOLUME_CRASH_NO_LIST = 8,
  VOLUME_CRASH_UNKNOWN_CHILD = 16
};
int TEBOVolCrashedHandler(SPACE_INFO *space, int mode);
void TEBOVolCrashedErrLog(SPACE_INFO *space, int bits);

int VolumeReadaheadGet(const char *device); /* in sectors of 512 bytes */
void VolumeReadaheadAllset(void);

/* ---- The events "volume/mount" and "volume/unmount". 0 or -1 ---- */

int TLIBVolumeMountPluginInit(PTLIBPLUGIN *run);
int TLIBVolumeUnmountPluginInit(PTLIBPLUGIN *run);
int TLIBVolumeMountUnmountPluginSetArgs(PTLIBPLUGIN run, const char *device, const char *mountPoint, const char *fsType,
                                        const char *location);
int TLIBVolumeMountUnmountPluginAction(int stage, PTLIBPLUGIN run, int result);
int TLIBVolumeDevLocationToStr(int location, char *name, size_t size); /* 4: "USB" */

/* ---- External disks, by names such as "sdq". Port types are those of TEBODiskPortCheck(). 0 or -1 ---- */

/* A disk and what is mounted from it. */
int TEBODiskDevPartsGetVolInfo(const char *disk, EXT_DISK_VOL_INFO *info, int isUsb);
int TEBODiskUSBDevGetVolInfo(const char *disk, USB_DISK_VOL_INFO *info);

/* Mounts what can be mounted of a disk: 0 also when that is nothing. The number ends in "/bus/device" for a USB disk. Ext and
 * btrfs on half of somebody's mirror are mounted read-only. */
int TLIBVolumeExternalMount(const char *disk, const char *deviceNumber, const char *guid);
int TLIBVolumeExternalPartMount(DISK_PARTITION *partition, int fsType, int single, int shareNumber, int portType);
int VolumeExternalDecideMountOpt(int fsType, int partitionKind, char *options, size_t size);
int VolumeExternalDiskMapSet(char *guidMap, size_t guidMapSize, char *numberMap, size_t numberMapSize, int isUsb);

/* Unmounts a disk; with removing it is about to go. -1 when something of it is still in use. */
int TLIBVolumeExternalUnmount(const char *disk, int removing);
int TLIBVolumeExternalPartUnmount(const char *disk, EXT_PART_VOL_INFO *partition, int removing, int isUsb, int announce,
                                  int usbVolumeSupport);

/* Makes a disk, or one partition of it, new with a file system (or FS_DEFAULT) and mounts it. All that it held is
 * lost. */
int TLIBVolumeExternalVolInit(const char *name, int fsType);

TEBO_API_END
#endif
