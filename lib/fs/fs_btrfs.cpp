/*
 * Drives the btrfs tool for subvolumes, snapshots, quotas and growth, and asks the kernel to
 * switch off copy on write. Commands on a single path go through OnPath, which turns every failure
 * into -1. For growth, the path is first resolved to its device: TEBOBtrfsResizeQuery compares
 * that device with the size in its superblock, and TEBOBtrfsResize has it mounted and grows the
 * file system to the maximum.
 */
#include "common/common.h"

#include <linux/fs.h>
#include <sys/ioctl.h>

#include "common/volumes/btrfs.h"
#include "fs/fs_internal.h"

// A command on one path.
static int OnPath(const char *path, const char *group, const char *action, Place caller = Here()) {
  if (!path) return RECORD(kErrBadParameter);
  return RunBtrfs({group, action, path}, caller) == 0 ? 0 : -1;
}

// Subvolumes are folders: they are made, copied and removed with the rights of the caller.
int TEBOBtrfsCreateSubVol(const char *path) { return OnPath(path, "subvolume", "create"); }
int TEBOBtrfsDeleteSubVol(const char *path) { return OnPath(path, "subvolume", "delete"); }
int TEBOBtrfsQuotaOn(const char *path) {
  const AsRoot root;
  return OnPath(path, "quota", "enable");
}
int TEBOBtrfsQuotaOff(const char *path) {
  const AsRoot root;
  return OnPath(path, "quota", "disable");
}
int TEBOBtrfsQuotaCheck(const char *path) {
  const AsRoot root;
  return OnPath(path, "quota", "rescan");
}
int TEBOBtrfsUsrQuotaOn(const char *path) {
  const AsRoot root;
  return OnPath(path, "usrquota", "enable");
}

// The root folder of a btrfs subvolume has inode number 256. The file system itself isn't checked,
// so the path must lie on btrfs for the answer to mean anything.
int TEBOBtrfsIsSubVol(const char *path) {
  constexpr ino_t kRootOfSubvolume = 256;
  struct stat folder;
  if (!path || stat(path, &folder) != 0) return RECORD(kErrStat);
  return S_ISDIR(folder.st_mode) && folder.st_ino == kRootOfSubvolume;
}

int TEBOBtrfsSnapshotTake(const char *source, const char *target) {
  if (!source || !target) return RECORD(kErrBadParameter);
  return RunBtrfs({"subvolume", "snapshot", source, target}) == 0 ? 0 : -1;
}

int TEBOBtrfsResize(const char *path) {
  const AsRoot root;
  if (!path) return RECORD(kErrBadParameter);
  char device[PATH_MAX];
  if (TEBOVolPathToDevPath(path, device, sizeof device) < 0) return -1;
  return OnMounted(device, [](const std::string &folder) {  // the tool wants no device
    return RunBtrfs({"filesystem", "resize", "max", folder}) == 0 ? 0 : -1;
  });
}

int TEBOBtrfsResizeQuery(const char *path) {
  const AsRoot root;
  // The superblock starts at 64 KiB, its device item at 0xC9 within it, and the 8 skips the
  // device's id, which stands before the size.
  constexpr off_t kSizeOnDevice = 0x10000 + 0xC9 + 8;  // in the superblock, little-endian
  char device[PATH_MAX];
  uint64_t sectors, size = 0;
  uint8_t bytes[8];
  if (TEBOVolPathToDevPath(path, device, sizeof device) < 0 || TEBOVolDevSize(device, &sectors) < 0) return -1;
  const Fd disk = Open(device, O_RDONLY);
  if (!disk || pread(disk.Get(), bytes, sizeof bytes, kSizeOnDevice) != ssize_t{sizeof bytes}) return RECORD(kErrRead);
  // Goes from the last byte to the first, so the highest comes first and the byte order of the
  // machine doesn't matter.
  for (size_t i = sizeof bytes; i-- > 0;) size = size << 8 | bytes[i];
  constexpr uint64_t kBlock = 65536;  // what is left of the last one is never used
  // Sectors have 512 bytes. With a size of 1 GiB, 2097152 sectors, the answer is 0 from 2097280
  // sectors on; with fewer it is -1, as for a failure.
  return sectors << 9 >= size + kBlock ? 0 : -1;
}

int TEBOFSSetNodatacow(const char *path) {
  // O_NONBLOCK keeps the open from waiting on a pipe without a writer. On btrfs the flag works for
  // new or empty files, and new files take it over from their folder.
  const Fd file = path ? Open(path, O_RDONLY | O_NONBLOCK) : Fd();
  if (!file) return RECORD(kErrOpen);
  int flags = FS_NOCOW_FL;
  return ioctl(file.Get(), FS_IOC_SETFLAGS, &flags) == 0 ? 0 : RECORD(kErrCommand);
}
