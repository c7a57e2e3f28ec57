// The space of the file system that holds a path.
#include "common/common.h"

#include <sys/statfs.h>

#include "fs/fs_internal.h"

// How many bytes the blocks are that a function picks from the kernel's answer.
template <class Pick>
static uint64_t Size(const char *path, Pick pick, Place caller = Here()) {
  struct statfs space;
  if (!path) return FAIL_AT(caller, kErrBadParameter, "bad parameter"), 0;
  if (statfs(path, &space) != 0) return FAIL_AT(caller, kErrStat, "Failed to statfs %s, errno=%m", path), 0;
  return pick(space) * static_cast<uint64_t>(space.f_bsize);
}

uint64_t TLIBGetFsAvailSize(const char *path) {
  return Size(path, [](const auto &space) { return space.f_bavail; });
}
uint64_t TLIBGetFsFreeSize(const char *path) {
  return Size(path, [](const auto &space) { return space.f_bfree; });
}
uint64_t TLIBGetFsUsedSize(const char *path) {
  return Size(path, [](const auto &space) { return space.f_blocks - space.f_bfree; });
}

int TEBOFSHasFreeSizeForMetaDataStore(const char *path) {
  constexpr uint64_t kSmallest = 256 << 20, kLeast = 128 << 20;
  if (INVALID(!path || !*path)) return -1;
  struct statfs space;
  if (statfs(path, &space) != 0) return RECORD(kErrStat);
  const auto block = static_cast<uint64_t>(space.f_bsize);
  return space.f_blocks * block >= kSmallest && space.f_bavail * block >= kLeast;
}

int TEBOFSFallocate(int fd, int mode, int64_t offset, int64_t length) {
  if (fallocate(fd, mode, offset, length) == 0) return 0;
  return errno == ENOSPC ? RECORD(kErrNoSpace) : FAIL(kErrWrite, "fallocate failed, errno=%m");
}
