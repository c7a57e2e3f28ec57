/* File systems: their types, and what lies on them. */
#ifndef TEBOSDK_FS_H
#define TEBOSDK_FS_H

#include <stdint.h>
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
  FS_GVFS = 12
} FS_TYPE;

TEBO_API_BEGIN

/* The type of the file system that holds a path; an encrypted folder has the type of the one below it. With
 * orCurrentFolder a missing path is answered for the current folder. -1 with errno on failure; -1 with errno 0 when the
 * type is none of the above. */
int TEBOGetFSType(const char *path, int orCurrentFolder);

/* The bytes of all regular files below a folder, hidden names left out and links followed. 0 on failure. */
uint64_t TLIBGetFullDirSize(const char *folder);

TEBO_API_END
#endif
