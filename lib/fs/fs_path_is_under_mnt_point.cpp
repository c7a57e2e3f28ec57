/*
 * Tells whether a path lies on another file system than the root of its volume: 1 if so, 0 if not,
 * -1 on failure. Most file systems are told apart by device number, btrfs by the id of the whole
 * file system.
 */
#include "common/common.h"

#include <linux/btrfs.h>
#include <linux/magic.h>
#include <sys/ioctl.h>
#include <sys/statfs.h>
#include <tebosdk/volume.h>

#include "fs/fs_internal.h"

static int ReadBtrfsId(const char *path, btrfs_ioctl_fs_info_args *info) {
  // Without O_NONBLOCK, opening a named pipe would wait for a writer.
  const Fd file = Open(path, O_RDONLY | O_NONBLOCK);
  if (!file) return RECORD(kErrOpen);
  return ioctl(file.Get(), BTRFS_IOC_FS_INFO, info) == 0 ? 0 : RECORD(kErrCommand);
}

int TEBOFSPathIsUnderMntPoint(const char *path) {
  VOLUME_PATH_INFO volume;
  const Heap<char> current(path && *path != '/' ? getcwd(nullptr, 0) : nullptr);
  const std::string whole = current ? Format("%s/%s", current.get(), path) : path ? path : "";
  if (VolumePathParseEx(whole.c_str(), &volume) < 0) return RECORD(kErrBadParameter);
  struct statfs root, below;
  if (statfs(volume.root, &root) != 0 || statfs(whole.c_str(), &below) != 0) return RECORD(kErrStat);
  if (static_cast<unsigned long>(root.f_type) == BTRFS_SUPER_MAGIC) {  // each subvolume has a device number of its own
    // Another type already proves another file system, and the ioctl below would fail on it.
    if (below.f_type != root.f_type) return 1;
    const AsRoot asRoot;  // callers that may not list the folder may know this, too
    btrfs_ioctl_fs_info_args rootInfo{}, belowInfo{};
    if (ReadBtrfsId(volume.root, &rootInfo) < 0 || ReadBtrfsId(whole.c_str(), &belowInfo) < 0) return -1;
    // All subvolumes share the id of their file system, so a path in one of them gives 0 although
    // its device number differs.
    return memcmp(rootInfo.fsid, belowInfo.fsid, sizeof rootInfo.fsid) != 0;
  }
  struct stat rootFile, file;
  // A link is judged by where it lies itself, not by where it leads.
  if (lstat(volume.root, &rootFile) != 0 || lstat(whole.c_str(), &file) != 0) return RECORD(kErrStat);
  return rootFile.st_dev != file.st_dev;
}
