#include "common/common.h"

#include <linux/fs.h>
#include <sys/ioctl.h>

#include "disk/disk_internal.h"

int OpenDisk(const char *path, Fd *disk) {
  const AsRoot root;
  *disk = Open(path, O_RDONLY);
  if (*disk) return 1;
  if (errno == ENXIO || errno == ENOMEDIUM || errno == ENODEV) return 0;
  return FAIL(kErrOpen, "Failed to open %s, errno=%m", path);
}

std::optional<uint64_t> ReadDiskSize(const Fd &disk, const char *path) {
  uint64_t bytes;
  if (ioctl(disk.Get(), BLKGETSIZE64, &bytes) == 0) return bytes;
  return FAIL(kErrIoctl, "Failed to ioctl %s, errno=%m", path), std::nullopt;
}
