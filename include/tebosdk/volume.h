/* Volumes: where they are mounted, how large and how full they are, and mounting, making and removing them.
 *
 * An internal volume is mounted at "/volume1", an external disk at "/volumeUSB1/usbshare1-1" or
 * "/volumeSATA/satashare". Any path below tells which volume holds it. */
#ifndef TEBOSDK_VOLUME_H
#define TEBOSDK_VOLUME_H

#include <stddef.h>
#include <stdint.h>
#include <tebosdk/api.h>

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

TEBO_API_END
#endif
