/* Partitions: the layouts that this system's disks have, and making, deleting and reading partitions. Positions and sizes
 * are sectors of 512 bytes; a disk is a path such as "/dev/sda". Functions return 0 or -1 unless told otherwise. */
#ifndef TEBOSDK_PARTITION_H
#define TEBOSDK_PARTITION_H

#include <stdint.h>
#include <tebocore.h>
#include <tebosdk/api.h>

typedef struct TEBO_PART_SPEC {
  uint64_t start, size; /* all ones: behind the gap, to the end of the disk */
  uint32_t type, unused;
} TEBO_PART_SPEC;

/* The system partitions 1 and 2 at the beginning of a disk, and where data begins. */
typedef struct TEBO_PART_LAYOUT {
  int32_t version;
  int32_t isRaid;            /* for models whose system partitions are members of arrays */
  uint64_t creationSizes[6]; /* partitions 1 and 2, then the gap; with built-in storage the partitions' sizes */
  TEBO_PART_SPEC partitions[6];
  int32_t hasBuiltinStorage, bootsFromInternal; /* what the model must be */
} TEBO_PART_LAYOUT;

typedef struct TEBO_PART_TYPE {
  uint32_t id;
  const char *name; /* NULL ends the table */
  int32_t flag;
} TEBO_PART_TYPE;

typedef struct PARTITION_SPEC {
  int32_t number, type;
  uint64_t gap, size; /* size 0: to the end */
} PARTITION_SPEC;

typedef struct PARTITION_FILTER {
  const char *prefix; /* of the name, or NULL */
  int containers;     /* DISK_CONTAINER_... joined, or 0 */
} PARTITION_FILTER;

enum { PARTITION_TABLE_NONE = 1, PARTITION_TABLE_MSDOS = 2, PARTITION_TABLE_GPT = 3 };
enum { PARTITION_SYSTEM = 1, PARTITION_DATA = 2, PARTITION_ALL = 3 };

TEBO_API_BEGIN

extern const TEBO_PART_LAYOUT grgAllTeboPartLayout[17];
extern const TEBO_PART_TYPE PartType[];

/* ---- Layouts ---- */

int BlTEBOCheckPartitionLayout(const char *disk, int isRaid, int *version); /* 1 with the version, or 0 */
int TEBOPartitionLayoutIdxGet(int version, int isRaid);        /* the row for this model; version 0 is the newest; -1 */
int PartitionLayoutGet(int *version);                          /* of the installed system */
int PartitionLayoutGetByDisk(PTLIBSZLIST disks, int *version); /* the one that all these disks have */

/* ---- Reading ---- */

/* The size of a partition, with its start and type; -1 when there is none. */
int64_t RCPartitionConfigs(int number, const char *disk, uint64_t *start, uint32_t *type);
int PartitionTableTypeGet(const char *disk, int *kind);                    /* PARTITION_TABLE_... */
int PartitionIsExtended(const char *partition);                            /* 1 or 0 */
int PartitionPathEnum(const PARTITION_FILTER *filter, PTLIBSZLIST *paths); /* appends; the list's count */
/* 0 for a device that can't be written, 2 or 0 for some portable players, -1 for all others. */
int TEBOCheckSpecialDevice(const char *name);

/* ---- Changing. A NULL version is found out from the disk or the installed system ---- */

int PartitionCreate(const char *disk, int which, const int *version); /* PARTITION_SYSTEM or PARTITION_DATA */
/* Logical partition 5 or above; the first one brings the extended partition. Size 0 is to the end. */
int PartitionLogicalCreate(const char *disk, const int *version, int number, uint64_t size, int type);
int PartitionClean(const char *disk, int which);      /* PARTITION_SYSTEM, PARTITION_DATA or PARTITION_ALL */
int PartitionCleanRAID(const char *disk, int number); /* the md superblock of a partition */
int PartitionAddTable(const char *disk);              /* where there is none */
int PartitionExec(int operation, const char *disk, const PARTITION_SPEC *spec); /* 1 creates, 2 deletes */
int TEBOPartitionModifyPartitionFSType(const char *device, int number, int fileSystem);

TEBO_API_END
#endif
