#include "common/common.h"

#include <linux/fs.h>
#include <sys/ioctl.h>
#include <tebosdk/disk.h>

#include "disk/disk_internal.h"

int DiskLogicalBlockSizeGet(const char *path, int32_t *bytes) {
  const AsRoot root;
  if (INVALID(!path || !bytes)) return -1;
  Fd disk;
  const int opened = OpenDisk(path, &disk);
  if (opened != 1) return opened;
  return ioctl(disk.Get(), BLKSSZGET, bytes) == 0 ? 1 : FAIL(kErrIoctl, "Failed to ioctl %s, errno=%m", path);
}
