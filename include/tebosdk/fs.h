/* File systems: their types, how they are made, checked, grown and mounted, and what lies on them.
 *
 * Unless a comment says otherwise a function returns 0, or -1 with the reason in the error record. Sizes are in bytes. */
#ifndef TEBOSDK_FS_H
#define TEBOSDK_FS_H

#include <stddef.h>
#include <stdint.h>
#include <sys/types.h>
#include <tebocore.h>
#include <tebosdk/api.h>

typedef enum FS_TYPE {
  FS_UNKNOWN = -1,
  FS_VFAT = 0,
  FS_EXT3 = 1, /* also ext2, NFS and memory file systems */
  FS_EXT4 = 2,
  FS_BTRFS = 3,
  FS_ZFS = 4,
  FS_NTFS = 5,
  FS_CIFS = 6,
  FS_HFSPLUS = 7,
  FS_ISO9660 = 8,
  FS_UDF = 9,
  FS_GLUSTERFS = 10,
  FS_UBIFS = 11,
  FS_GVFS = 12,
  FS_NOT_MOUNTED = 14, /* the last two only from TEBOFSIsInMountTable() */
  FS_OTHER = 15
} FS_TYPE;

enum { FS_TYPE_COUNT = 13 };

enum { FS_DEFAULT = 14 }; /* where a file system is made: the one that the model prefers */

/* A bit for each type, for masks that choose mounts. */
enum {
  FS_FILTER_VFAT = 0x2,
  FS_FILTER_EXT3 = 0x4,
  FS_FILTER_EXT4 = 0x8,
  FS_FILTER_NTFS = 0x10,
  FS_FILTER_CIFS = 0x20,
  FS_FILTER_HFSPLUS = 0x40,
  FS_FILTER_ISO9660 = 0x80,
  FS_FILTER_UDF = 0x100,
  FS_FILTER_BTRFS = 0x200,
  FS_FILTER_ZFS = 0x400
};

enum { FS_READ_WRITE = 1, FS_READ_ONLY = 2 };

/* A mounted file system. */
typedef struct FS_INFO {
  char path[256];   /* the folder it is mounted on, as the caller named it */
  char device[256]; /* its source */
  uint64_t free;    /* what users may still write */
  uint64_t total;   /* its size */
  int32_t access;   /* FS_READ_WRITE; FS_READ_ONLY also after errors have stopped all writing */
  int32_t type;     /* FS_TYPE */
} FS_INFO;

/* Chooses mounts; a member that is NULL or 0 lets all pass. */
typedef struct FS_PATH_FILTER {
  const char *prefix; /* the folder's name begins like this */
  uint32_t access;    /* FS_READ_WRITE, FS_READ_ONLY or both, as mounted */
} FS_PATH_FILTER;

TEBO_API_BEGIN

/* ---- Types ---- */

/* The types' names, in the order of FS_TYPE. */
extern const char rgszFsType[13][10];

/* The type of the file system that holds a path; an encrypted folder has the type of the one below it. With
 * orCurrentFolder a missing path is answered for the current folder. -1 with errno on failure; -1 with errno 0 when the
 * type is none of the above. */
int TEBOGetFSType(const char *path, int orCurrentFolder);
int TEBOGetFSTypeByFd(int fd);

/* The type that a device, or the device of a volume path, holds; -1 when none of them is recognised (kErrNotSupported). */
int TEBOFSTypeGetFromDisk(const char *path);
int BlPartitionIsExt3(const char *device); /* 1 for any ext file system, else 0 */

int TEBOFSGetFSIdByName(const char *name); /* -1 for an unknown one */
int TEBOFSGetFSNameById(int type, char *name, int size);
unsigned int TEBOFSType2fsFilter(const char *name); /* the FS_FILTER_ bit, 0 for none */
int FSIsMatchSkipFS(int type, unsigned int filter); /* 1 when the filter has the type's bit, 0; -1 above FS_HFSPLUS */
int TEBOFSIsImageFS(int type);                      /* 1 or 0 */
int TEBOFSIsRemoteFS(int type);                     /* 1 or 0 */
int TEBOFSDefaultTypeGet(void);                     /* what this model makes volumes of */
int TEBOFSGetFSSizeLimit(uint64_t *limit);          /* the largest file system of this model */

/* ---- Mounted file systems ---- */

/* Reads the file system that is mounted exactly there. 1 and a record, released with FSInfoFree; 0 when none of a known
 * type is; -1. */
int FSInfoGet(const char *path, FS_INFO **info);
/* The same for a list of paths: an array with a record, or NULL, for each. Release the records with FSInfoFree and the
 * array with free(). The number of records; -1: then there is no array. */
int FSInfoGetAll(PTLIBSZLIST paths, FS_INFO ***infos);
void FSInfoFree(FS_INFO *info);

/* The type of what is mounted exactly there: FS_NOT_MOUNTED for nothing, FS_OTHER for an unknown type; -1. */
int TEBOFSIsInMountTable(const char *path);
int TEBOFSDirIsMntPoint(const char *path); /* 1, 0 or -1 */
int TEBOIBlPathMounted(const char *path);  /* the same, links followed; 0 also for a missing path */

/* 1 when something is mounted on a path or below it, 0 when nothing is, -1; the second counts only types of the filter. */
int TEBOFSHasMountPoint(const char *path);
int TEBOFSHasMountPointType(const char *path, unsigned int filter);
/* 1 when a path lies on another file system than its volume, 0 when not, -1. */
int TEBOFSPathIsUnderMntPoint(const char *path);

int FSPathEnum(const FS_PATH_FILTER *filter,
               PTLIBSZLIST *folders);                           /* appends the folders that something is mounted on */
int TEBOFSMntPathGet(const char *path, char *folder, int size); /* where the file system of a path is mounted */
int TEBOVolPathToDevPath(const char *path, char *device,
                         int size); /* the device of a path's volume; a device as it is */

/* Unmounts the images and remote folders (FS_FILTER_ISO9660, _UDF, _CIFS) that users have mounted on a folder, and with
 * mode 1 those below it; the second those in the home folders of the AUTH_ kinds of users. */
int TEBOFSISORemoteUnmount(const char *path, unsigned int filter, int mode);
int TEBOFSISORemoteUnmountHomeMp(unsigned int authTypes, unsigned int filter);

/* ---- Mount options, /etc/fstab and names that stay with a file system ---- */

/* The options to mount an internal volume with, and its type unless type is NULL. The options of other types than ext and
 * btrfs stay untouched. */
int TEBOFSMountOptsDetect(const char *device, char *options, size_t size, int *type);
int TEBOFstabAdd(const char *device, const char *folder, const char *type);
int TEBOFstabAddWithOpts(const char *device, const char *folder, const char *type, const char *options);
int TEBOFstabRemove(const char *folder);

int TEBOFSGetExt4Uuid(const char *path, char *uuid, int size);            /* of a device or volume path */
int TEBOFSGetDiskNameByDevice(const char *path, char *name, size_t size); /* the kernel's name of its device: "dm-3" */
int FSExt4LazyinitInfo(const char *path, int *first, int *second); /* how far the kernel has cleared new tables */

/* External volumes: an identifier that is made once and stays on the volume (that of its file system where nothing can be
 * written), the one recorded for a volume, and that of the disk below it. */
int TEBOUSBPartsUuidGen(const char *volumePath);
int TEBOFSUuidGet(const char *volumePath, char *uuid, size_t size);
int TEBOUSBGuidGet(const char *volumePath, char *guid, size_t size);
/* The disk's identifier and the partition number. 1; 0 when the volume is not on a USB or eSATA disk; -1 */
int TLIBExtDevGuidPartNumGet(const char *volumePath, char *guid, int size, int *partition);

/* Unmounts and mounts one partition of an external disk ("sdq"), around its formatting. */
int TEBOSinglePartMount(const char *disk, int partition, int type, int portType);
int TEBOSinglePartUnMount(const char *disk, int partition);

/* ---- Making a file system ---- */

int FSCreate(const char *device, int type);              /* for an internal volume: ext3, ext4 or btrfs */
int TEBOFSMKExternalFS(const char *device, int type);    /* for an external disk: also vfat */
int TEBOFSMKFSOptGet(int type, char *options, int size); /* -1 for a type that can't be made */
int TEBOFSDelete(const char *device);                    /* so that nothing takes it for a file system */
int FSMkfsStatusGet(const char *device, uint64_t *done, uint64_t *total); /* how far FSCreate is, in any process */
int FSMkfsStatusClear(const char *device);
int FSShortDevName(const char *device, char *name, int size); /* "/dev/vg1/volume_1": "vg1.volume_1" */

/* ---- Checking: the file system must not be mounted ---- */

/* 0 clean, or a btrfs that can be opened; 1 it had errors and is repaired; 2 errors are left; -1 nobody looked, such as for a
 * mounted one, or for a volume while some of its blocks are on SSDs that are missing. */
int TEBOFSCheck(const char *device);

/* Marks a device for a check at the next start. The mark's path goes into the buffer that markPath points to. */
int FSSetAutoFsck(const char *device, char **markPath, int size);
int TEBOFsIsVolumeNeedFsck(const char *device); /* 1 when it is marked and still holds the same file system, else 0 */
int FSClearNoUsedAutoCheck(void); /* takes all marks off, unless the user was told of a check. 0; not 0 without marks */
int TEBOFsGetRemapFilePath(const char *device, char *markPath, size_t size);

/* ---- Growing ---- */

int TEBOFSExpand(const char *device);                     /* to the size of its device, also while in use */
int FSExpandProgress(const char *device, float *percent); /* -1 when it is not being grown */
int TEBOVolExpansible(const char *device);                /* 0 when it can be grown, else -1 */
int FSOnlineResizable(const char *device);                /* 0 when it can be grown while mounted, else 1 */
int FSResizeQuery(const char *device, int question);      /* 1 to 4: the questions above and below; 0 yes, -1 */
int FSCheck64bitFeature(const char *device);              /* 0 yes, -1 */
int FSCheckMetabgFeature(const char *device);             /* 0 yes, -1 */
int TEBOFSReserveSpaceForOnlineResizeGet(const char *device, uint64_t *blocks);
int TEBOVolDevSize(const char *device, uint64_t *sectors); /* of 512 bytes */

/* ---- btrfs and ZFS ---- */

int TEBOBtrfsCreateSubVol(const char *path);
int TEBOBtrfsDeleteSubVol(const char *path);
int TEBOBtrfsIsSubVol(const char *path); /* 1, 0 or -1 */
int TEBOBtrfsSnapshotTake(const char *source, const char *target);
int TEBOBtrfsResize(const char *path);      /* grows it to the size of its device */
int TEBOBtrfsResizeQuery(const char *path); /* 0 when there is room to grow */
int TEBOBtrfsQuotaOn(const char *path);
int TEBOBtrfsQuotaOff(const char *path);
int TEBOBtrfsQuotaCheck(const char *path);
int TEBOBtrfsUsrQuotaOn(const char *path); /* limits for users, which only the appliance's kernel has */
int TEBOFSSetNodatacow(const char *path);  /* for an empty file: its data will be written in place */

/* A ZFS volume is a pool of its own, named after the volume path. */
int TEBOZFSVolumeCreate(const char *device, const char *volumePath);
int TEBOZFSVolumeDelete(const char *volumePath);
int TEBOZFSVolumeMount(const char *volumePath);
int TEBOZFSVolumeUmount(const char *volumePath);
int TEBOZFSExpandVolume(const char *path); /* the volume path or the device */

/* ---- Sizes, folders and modes ---- */

/* Of the file system that holds a path; 0 on failure. */
uint64_t TLIBGetFsAvailSize(const char *path); /* what users may still write */
uint64_t TLIBGetFsFreeSize(const char *path);  /* with the part kept for root */
uint64_t TLIBGetFsUsedSize(const char *path);

/* The bytes of all regular files below a folder, hidden names left out and links followed. 0 on failure. */
uint64_t TLIBGetFullDirSize(const char *folder);
int TLIBGetDirSize(const char *folder, uint64_t *bytes); /* the room that a folder takes */
/* 1 when the folder base/sub/name (sub may be NULL) is larger than what is available at the target, 0 when it fits, -1 */
int CheckTargetFolderSize(const char *name, const char *sub, const char *base, const char *target);
int TEBOFSHasFreeSizeForMetaDataStore(const char *path); /* 1 when there is room for databases, 0, -1 */

/* Makes a folder with all that lead to it; existing ones stay as they are. With replace a file that is in the way gives
 * place. New folders get the owner and mode; -1 leaves them as mkdir makes them. *end (may be NULL) points into the path:
 * behind it, or behind the name that failed. */
int TEBOFSMkdirP(const char *path, const char **end, int replace, uid_t uid, gid_t gid, mode_t mode);

/* Changes a mode where the file system keeps modes and the file has no access-control list. Without a path the file is
 * fd. */
int TEBOFSAclChmod(const char *path, int fd, mode_t mode);
int TEBOFSAclChmodWithFS(const char *path, int fd, mode_t mode, int type);
int TEBOFSFallocate(int fd, int mode, int64_t offset, int64_t length); /* as fallocate(2) */

TEBO_API_END
#endif
