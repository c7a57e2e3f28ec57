#include "common/common.h"

#include <tebosdk/fs.h>

const char rgszFsType[FS_TYPE_COUNT][10] = {"vfat",    "ext3",    "ext4", "btrfs",     "zfs",   "ntfs", "cifs",
                                            "hfsplus", "iso9660", "udf",  "glusterfs", "ubifs", "gvfs"};

// The filter bits of the types that have one.
static constexpr unsigned int kFilters[FS_TYPE_COUNT] = {
    FS_FILTER_VFAT, FS_FILTER_EXT3, FS_FILTER_EXT4,    FS_FILTER_BTRFS,   FS_FILTER_ZFS,
    FS_FILTER_NTFS, FS_FILTER_CIFS, FS_FILTER_HFSPLUS, FS_FILTER_ISO9660, FS_FILTER_UDF};

int TEBOFSGetFSIdByName(const char *name) {
  for (int type = 0; name && type < FS_TYPE_COUNT; type++)
    if (strcmp(rgszFsType[type], name) == 0) return type;
  return FAILED("%s is not valid file system name.", name ? name : "(null)");
}

int TEBOFSGetFSNameById(int type, char *name, int size) {
  if (!name || size < 1) return RECORD(kErrBadParameter);
  if (type < 0 || type >= FS_TYPE_COUNT) return RECORD(kErrKeyAbsent);
  return CopyText(name, static_cast<size_t>(size), rgszFsType[type]) ? 0 : RECORD(kErrFailure);
}

unsigned int TEBOFSType2fsFilter(const char *name) {
  for (int type = 0; name && type < FS_TYPE_COUNT; type++)
    if (strcmp(rgszFsType[type], name) == 0) return kFilters[type];
  return 0;
}

int FSIsMatchSkipFS(int type, unsigned int filter) {
  if (type > FS_HFSPLUS) return -1;
  return type >= 0 && (kFilters[type] & filter) != 0;
}

int TEBOFSIsImageFS(int type) { return type == FS_ISO9660 || type == FS_UDF; }
int TEBOFSIsRemoteFS(int type) { return type == FS_CIFS; }
