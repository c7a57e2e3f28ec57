#include "common/common.h"

#include "common/volumes/btrfs.h"
#include "fs/fs_internal.h"

int TEBOFSCheck(const char *device) {
  const AsRoot root;
  if (INVALID(!device)) return -1;
  const int type = TEBOFSTypeGetFromDisk(device);
  if (type < 0 || RefuseWithoutCache(device) < 0) return -1;
  if (type == FS_ZFS) return 0;
  // To look at all of it takes hours. That its trees can be found takes a moment.
  if (type == FS_BTRFS) return RunBtrfs({"filesystem", "label", device}) == 0 ? 0 : -1;
  const bool isExt = type == FS_EXT3 || type == FS_EXT4;
  if (!isExt && type != FS_HFSPLUS) return RECORD(kErrFsNotSupported);
  // The tool would look at a mounted one, too, and find what is only on its way to the disk.
  if (!Open(device, O_RDONLY | O_EXCL)) return FAIL(kErrDevice, "Failed to check [%s], errno=%m", device);

  constexpr int kRepaired = 1 | 2, kErrorsLeft = 4;  // bits of the exit status
  const std::string tool = std::string("/sbin/fsck.") + rgszFsType[type];
  int status = Run({tool, isExt ? "-nf" : "-q", device});
  if (status == 0) return 0;
  if (status < 0 || (isExt && !(status & kErrorsLeft)))
    return FAIL(kErrCommand, "Failed to look at [%s], status %d", device, status);
  LOG(LOG_ERR, "Found error on file system of [%s].", device);
  status = Run({tool, "-fy", device});
  if (status < 0 || (isExt && status > kRepaired && !(status & kErrorsLeft)))
    return FAIL(kErrCommand, "Failed to repair [%s], status %d", device, status);
  if (status > kRepaired) return LOG(LOG_ERR, "Failed to fsck [%s].", device), 2;
  LOG(LOG_ERR, "fsck fixed [%s].", device);
  return 1;
}
