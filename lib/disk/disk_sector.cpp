#include "common/common.h"

#include <tebosdk/disk.h>

#include "disk/disk_internal.h"

constexpr size_t kSector = 512;

// Moves one sector with pread or pwrite.
template <class Transfer>
static int MoveSector(const char *function, const char *verb, const char *disk, int flags, uint64_t sector,
                      Transfer transfer) {
  const std::string path = DevicePath(disk);
  if (sector > INT64_MAX / kSector)  // it would wrap, and hit the first ones
    return FAIL(kErrDevice, "%s(%d): failed to seek device [%s] (errno = %d)", function, __LINE__, path.c_str(),
                EINVAL);
  const Fd device = Open(path.c_str(), flags);
  if (!device)
    return FAIL(kErrOpen, "%s(%d): failed to open device [%s] (errno = %d)", function, __LINE__, path.c_str(), errno);
  if (transfer(device.Get(), static_cast<off_t>(sector * kSector)) == static_cast<ssize_t>(kSector)) return 0;
  return FAIL(kErrDevice, "%s(%d): failed to %s device [%s] (errno = %d)", function, __LINE__, verb, path.c_str(),
              errno);
}

int TEBOReadOneSectorFromDev(const char *disk, uint64_t sector, void *buffer) {
  if (INVALID(!disk || !buffer)) return -1;
  const AsRoot root;
  return MoveSector("TEBOReadOneSectorFromDev", "read", disk, O_RDONLY, sector,
                    [buffer](int fd, off_t offset) { return pread(fd, buffer, kSector, offset); });
}

int TEBOWriteOneSectorToDev(const char *disk, uint64_t sector, const void *buffer) {
  const AsRoot root;
  if (INVALID(!disk || !buffer)) return -1;
  return MoveSector("TEBOWriteOneSectorToDev", "write", disk, O_WRONLY, sector, [buffer](int fd, off_t offset) {
    const ssize_t count = pwrite(fd, buffer, kSector, offset);
    return fsync(fd) == 0 ? count : -1;  // only then has the disk taken it
  });
}
