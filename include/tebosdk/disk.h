/* Disks: what their names mean, and what the kernel and the disk itself tell about them.
 *
 * A disk is "sd" and a letter, in an expansion unit "sd" and two: that of the unit's port and that of the disk behind
 * it. A partition's number may follow, and every function takes a name also as a path: "sdb", "/dev/sdb3", "sdga". */
#ifndef TEBOSDK_DISK_H
#define TEBOSDK_DISK_H

#include <stddef.h>
#include <stdint.h>
#include <tebosdk/api.h>
#include <tebosdk/external.h>

/* What holds a disk. The bits can be joined to a mask. */
enum {
  DISK_CONTAINER_INTERNAL = 1,
  DISK_CONTAINER_EUNIT = 2,
  DISK_CONTAINER_USB = 4, /* also: disks on unknown ports */
  DISK_CONTAINER_ESATA = 8,
  DISK_CONTAINER_CACHE = 32
};

/* A disk's name, taken apart. */
typedef struct DISK_PATH {
  int32_t disk;      /* from 1; in an expansion unit the place in its list of disks, 0 when no unit lists the disk */
  int32_t container; /* one of DISK_CONTAINER_... */
  int32_t unit;      /* the letter of the expansion unit's port, from 1; 0 for other disks */
  int32_t partition; /* 0 for the whole disk */
} DISK_PATH;

typedef struct DISK_INFO {
  DISK_PATH path;
  char device[128]; /* of the whole disk: "/dev/sda" */
  char model[128];
  uint64_t size;         /* in bytes */
  int32_t temperature;   /* in degrees Celsius; -1 unknown */
  int32_t secureErasing; /* 1 while the disk is being erased: then only the path and the device are filled */
  int32_t blockSize;     /* logical, in bytes */
} DISK_INFO;

typedef struct DISK_LIST {
  DISK_INFO *info;
  struct DISK_LIST *next;
} DISK_LIST;

typedef struct DISK_FILTER {
  const int32_t *containers; /* a mask of DISK_CONTAINER_...; NULL: all */
} DISK_FILTER;

enum { DISK_PARTITIONS_MAX = 513 };

/* A disk's partitions as the kernel lists them, the whole disk among them. */
typedef struct DISK_PARTITION {
  int32_t major, minor;
  int32_t number;   /* 0 for the whole disk */
  int32_t kind;     /* 1 the whole disk, 2 ordinary, 3 the data partition, 4 that of a special device */
  uint64_t mounted; /* 1 once this library has mounted it */
  uint64_t kibibytes;
  char disk[128], name[128], path[128];
} DISK_PARTITION;

typedef struct DISK_PARTITIONS_LAYOUT {
  int32_t kind; /* 1 foreign, 2 with the system partitions, 3 a special device */
  int32_t count;
  char disk[128];
  DISK_PARTITION partitions[DISK_PARTITIONS_MAX];
} DISK_PARTITIONS_LAYOUT;

typedef struct DISK_DEV_INFO {
  uint32_t device; /* major and minor number */
  char name[64];
  int32_t kind;
  uint64_t mebibytes;
  int32_t unused;
  char rest[20];
} DISK_DEV_INFO;

typedef struct LNX_DISK_INFO {
  char path[128]; /* filled by the caller */
  char model[128];
  float used, total; /* in GiB */
  int temperature;
} LNX_DISK_INFO;

TEBO_API_BEGIN

/* ---- Names ---- */

/* Takes a disk's name apart. 0; -1 when it is no disk. */
int DiskPathParse(const char *name, DISK_PATH *path);

/* Writes a disk's name or path without its partition number: "/dev/sda" for "/dev/sda5". 0; -1 when it does not fit. */
int DiskPartitionNumRemove(const char *path, char *disk, int size);

/* The partition number of a name, 0 when it has none, -1 when it can't be told. The buffer gets what stands before the
 * number. */
int TEBODiskPartitionNumGet(const char *name, char *disk, size_t size);

/* Gives the DISK_CONTAINER_... of a port type, or of the port that a disk is on. 0; -1 when there is none. */
int TEBODiskPortToContainer(DISK_PORT_TYPE type, int *container);
int DiskContainerGet(const char *name, int *container);

/* Gives a disk's place as people count: the container's number (0 for the machine itself, else the expansion unit's) and
 * the slot from 1. The path is what DiskPathParse made of the name. 0 or -1. */
int DiskGetLocation(const DISK_PATH *path, const char *name, int *container, int *slot);

/* ---- Device paths, written into the caller's buffer. 0 or -1 ---- */

int TEBODiskSysDevicePathGet(char *path, size_t size);       /* where the system is installed */
int TEBODiskFirstDataDevicePathGet(char *path, size_t size); /* where the first volume is */
int TEBODiskDevicePartitionNameGet(const char *disk, int partition, char *name, size_t size); /* "sda", 3: "sda3" */
int TEBODiskDevicePartitionPathGet(const char *disk, int partition, char *path, size_t size); /* with "/dev/" */
int TEBODiskDevicePathGetByIndex(int index, char *path, size_t size); /* 1: "/dev/sda"; 27: "/dev/sdaa"; up to 702 */
int TEBODiskDevicePathGetByPosition(int slot, int unit, char *path, size_t size); /* as DiskGetLocation counts */

/* ---- Records ---- */

/* Reads a disk's record, released with DiskInfoFree. 1; 0 when the device holds no medium: then there is no record; -1 */
int DiskInfoGet(const char *name, DISK_INFO **info);
void DiskInfoFree(DISK_INFO *info);

/* Lists the disks of the chosen containers (NULL: of all), released with DiskInfoEnumFree. Their number, or -1: then there
 * is no list. A machine without any internal disk is a failure, unless it has two heads. */
int DiskInfoEnum(const DISK_FILTER *filter, DISK_LIST **list);
void DiskInfoEnumFree(DISK_LIST *list);
int DiskListPush(DISK_LIST **list, DISK_INFO *info); /* appends; 0, or -1: then the caller keeps the record */

/* ---- What a disk tells about itself. They take its device path ---- */

int TEBOLnxDiskGetModel(const char *path, char *model, size_t size);   /* 0 or -1 */
int TEBOLnxDiskGetVendor(const char *path, char *vendor, size_t size); /* 0 or -1 */
int DiskSerialGet(const char *path, char *serial, size_t size);        /* 0 or -1 */

int DiskSizeGet(const char *path, uint64_t *sectors); /* of 512 bytes. 1; 0 when the device holds no medium; -1 */
int DiskLogicalBlockSizeGet(const char *path, int32_t *bytes); /* 1; 0 when the device holds no medium; -1 */
int TEBODiskUSBGetInfo(const char *name, uint64_t *mebibytes); /* 0 or -1; the name is without "/dev/" */

int DiskIsExist(const char *path);             /* 1 when it can be opened and has a size, else 0 */
int TEBODiskIsRunning(const char *path);       /* 1 when the kernel can use it, else 0 */
int TEBODiskIsSSD(const char *path);           /* 1; 0 when it rotates; -1 when it doesn't tell */
int TEBODiskTemperatureGet(const char *path);  /* in degrees Celsius, or -1 */
int TEBODiskTemperatureC(const char *path);    /* the same; a failure is logged */
int TEBODiskScsiProtocolGet(const char *path); /* 0: this machine's disks speak ATA */
int TEBODiskIsMvSocDriver(const char *path);   /* 1 when the processor's own SATA driver serves it; 0; -1 */
int TLIBDiskIsSecureErasing(const char *path); /* 1 while it is being erased, else 0 */

int TLIBDiskSecureEraseNumGet(void); /* how many disks are being erased, or -1 */

/* ---- Raw access and what the kernel lists. 0 or -1 unless told otherwise ---- */

int TEBOIDiskRawOpen(const char *path); /* a descriptor for drive commands; -1, also for a device that is no disk */
int TEBOReadOneSectorFromDev(const char *disk, uint64_t sector, void *buffer); /* of 512 bytes */
int TEBOWriteOneSectorToDev(const char *disk, uint64_t sector, const void *buffer);
int TEBOIsUSBDiskFATNoPartition(const char *disk); /* 1 for a file system in the place of a partition table, else 0 */
int DiskPartitionsLayoutGet(const char *name, DISK_PARTITIONS_LAYOUT *layout);
int TEBODiskGetDevnameFromFd(int fd, char *path, size_t size);
int TEBODiskGetDevnamebyAtaPort(char *name, size_t size, const char *port); /* "3.02" or "ata3.02" */
int TLIBDiskSecureEraseTimeGet(const char *path); /* minutes; 0 when the disk doesn't say; -1 */
int TEBODiskEnum(int type, uint32_t **devices);   /* how many whole disks; the array is released with free() */
int TEBODiskGetInfo(int type, uint32_t device, DISK_DEV_INFO **info); /* released with free() */
int TEBOLnxDiskGetInfo(LNX_DISK_INFO *info);
int TEBODiskMaxSSDCacheGet(void); /* 0: no limit */

/* ---- Disks of the system arrays, and copies that run over a whole disk ---- */

/* Puts an internal disk on the list of swap disks (remove 0) or takes it off. 0, also for any other disk; -1. */
int TEBODiskAssignToSwap(const char *name, int remove);
int TEBODiskIsDiskAssignedToSwap(const char *name); /* 1 listed, 0 not, 2 there is no list, -1 */
int TLIBDiskRemoveFromSysAndSwap(const char *name); /* 1 when it left an array, 0 when not, -1 */

int DiskDDStatusGet(const char *path, uint64_t *done, uint64_t *total); /* in MiB; untouched when no copy runs */
int DiskDDKill(const char *path);                                       /* 0, also when no copy runs; -1 */

TEBO_API_END
#endif
