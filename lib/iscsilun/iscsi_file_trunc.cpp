#include "common/common.h"

#include <sys/stat.h>
#include <tebosdk/fs.h>

#include "iscsilun/iscsilun_internal.h"

namespace {

bool FillWithZeros(int file, uint64_t from, uint64_t to) {
  constexpr size_t kChunk = 1 << 20;
  constexpr uint64_t kReported = 64 * kChunk;
  const std::vector<char> zeros(kChunk);
  IscsiLunCountAnew(to - from);
  uint64_t reported = from, here = from;
  while (here < to) {
    const auto chunk = static_cast<size_t>(std::min<uint64_t>(kChunk, to - here));
    const ssize_t written = pwrite(file, zeros.data(), chunk, static_cast<off_t>(here));
    if (written > 0) here += static_cast<uint64_t>(written);
    if (written <= 0 || here == to || here - reported >= kReported) {
      const int why = errno;
      TEBOiSCSI_FileProgressWrite(here - reported, here - from);
      reported = here;
      errno = why;
    }
    if (written <= 0) return false;
  }
  return true;
}

bool Grow(int file, uint64_t from, uint64_t to, int mode) {
  if (mode == ISCSI_GROW_SPARSE) return ftruncate(file, static_cast<off_t>(to)) == 0;
  if (mode == ISCSI_GROW_ZEROS) return FillWithZeros(file, from, to);
  IscsiLunCountAnew(to - from);
  if (TEBOFSFallocate(file, 0, static_cast<int64_t>(from), static_cast<int64_t>(to - from)) != 0) return false;
  TEBOiSCSI_FileProgressWrite(to - from, to - from);
  return true;
}

}  // namespace

int TEBOiSCSIFileTruncModeGet(int preAlloc, int fsType, int *mode) {
  if (!mode || fsType < 0 || fsType >= static_cast<int>(std::size(rgszFsType))) return RECORD(kErrBadParameter);
  *mode = !preAlloc                                 ? ISCSI_GROW_SPARSE
          : fsType == FS_EXT4 || fsType == FS_BTRFS ? ISCSI_GROW_RESERVED
                                                    : ISCSI_GROW_ZEROS;
  return 0;
}

int TEBOiSCSIFileTrunc(const char *path, uint64_t size, uint64_t *reached, int mode) {
  if (!path || !reached || size == 0 || size > INT64_MAX || mode < ISCSI_GROW_SPARSE || mode > ISCSI_GROW_RESERVED)
    return FAIL(kErrBadParameter, "Bad parameters");
  *reached = 0;
  const AsRoot root;
  const Fd file = Open(path, O_WRONLY | O_CREAT | O_NOFOLLOW | O_NONBLOCK, 0600);
  struct stat status;
  if (!file || fstat(file.Get(), &status) != 0 || !S_ISREG(status.st_mode))
    return FAIL(kErrQuery, "Failed to touch %s, errno=%m", path);
  const auto old = *reached = static_cast<uint64_t>(status.st_size);
  if (size < old) return RECORD(kErrBufferTooSmall);
  if (size == old) return 0;
  const bool grown = Grow(file.Get(), old, size, mode) && fsync(file.Get()) == 0;
  const int why = errno;
  if (fstat(file.Get(), &status) == 0) *reached = static_cast<uint64_t>(status.st_size);
  errno = why;
  return grown ? 0
               : FAIL(kErrWrite, "Failed to truncate %s with size %llu, errno=%m", path,
                      static_cast<unsigned long long>(size));
}
