/*
 * Tells size, free space, type and access of the file systems mounted at given folders.
 * FSInfoGetAll reads the mount table once, looks each path up in it and has the matching mounts
 * described; FSInfoGet does the same for a single path. A path has to be spelled as in the table,
 * since links aren't resolved here. The records belong to the caller in the end, who gives them to
 * FSInfoFree.
 */
#include "common/common.h"

#include <sys/statfs.h>
#include <sys/sysmacros.h>

#include <unordered_map>

#include "common/owned.h"
#include "fs/fs_internal.h"

namespace {

using FsInfo = Owned<FS_INFO, FSInfoFree>;

// An ext file system that met errors may refuse all writing while it still calls itself writable. Only then is it asked
// to take a file without a name: asking each time would keep sleeping disks awake.
bool RefusesFiles(const Mount &mount, const std::string &device) {
  const std::string count = "/sys/fs/ext4/" + device + "/errors_count";
  // A missing file counts as no errors, so other file systems aren't probed.
  if (ReadFirstLine(count).value_or("0") == "0") return false;
  // The file never gets a name and is gone when its descriptor closes. Only EROFS counts: a full
  // disk fails here, too, but isn't read-only.
  return !Open(mount.path.c_str(), O_TMPFILE | O_WRONLY, 0600) && errno == EROFS;
}

int AccessOf(const Mount &mount) {
  if (mount.IsReadOnly() || mount.Has("corrupt")) return FS_READ_ONLY;
  // Major number 0 means that no single block device stands behind the mount, as with network
  // folders and tmpfs, so /sys/dev/block has nothing to tell.
  if (mount.type.starts_with("btrfs") || major(mount.device) == 0) return FS_READ_WRITE;
  char device[PATH_MAX];
  const std::string link = Format("/sys/dev/block/%u:%u", major(mount.device), minor(mount.device));
  // readlink writes no end of string: the byte held back here is where it is set below.
  const ssize_t length = readlink(link.c_str(), device, sizeof device - 1);
  if (length < 0) return errno == ENOENT ? FS_READ_ONLY : FS_READ_WRITE;  // the disk was pulled out
  device[length] = '\0';
  return mount.type.starts_with("ext") && RefusesFiles(mount, BaseName(device)) ? FS_READ_ONLY : FS_READ_WRITE;
}

// Nothing when the file system doesn't answer or is of an unknown type.
FsInfo Describe(const Mount &mount) {
  struct statfs space;
  if (statfs(mount.path.c_str(), &space) != 0) return FAILED("Failed to statfs %s", mount.path.c_str()), nullptr;
  const int type = TypeOfMount(mount, static_cast<uint32_t>(space.f_type));
  if (type == FS_UNKNOWN) return nullptr;
  FsInfo info(static_cast<FS_INFO *>(calloc(1, sizeof(FS_INFO))));
  if (!info) return nullptr;
  CopyText(info->path, sizeof info->path, mount.path);
  CopyText(info->device, sizeof info->device, mount.source);
  // The multiplication has to be done in 64 bits. The free space is what users without privileges
  // may fill, so blocks reserved for root aren't in it: 1000 blocks of 4096 bytes give 4096000.
  const auto block = static_cast<uint64_t>(space.f_bsize);
  info->free = space.f_bavail * block;
  info->total = space.f_blocks * block;
  info->access = AccessOf(mount);
  info->type = type;
  return info;
}

}  // namespace

int FSInfoGetAll(PTLIBSZLIST paths, FS_INFO ***infos) {
  const AsRoot root;
  if (infos) *infos = nullptr;
  if (!paths || !infos) return FAIL(kErrBadParameter, "null input found in FSInfoGetAll()");
  const auto mounts = ReadMounts();
  if (!mounts) return -1;
  // Keys and values point into the mounts, which must stay unchanged while the map is used. Of
  // several mounts at one folder the last wins, as it covers the others. An aufs is passed over,
  // so that it doesn't hide what is mounted beneath it.
  std::unordered_map<std::string_view, const Mount *> mountedAt;
  for (const Mount &mount : *mounts)
    if (mount.type != "aufs") mountedAt[mount.path] = &mount;
  const auto count = static_cast<size_t>(paths->count);
  // The array keeps step with the paths: a path without a record leaves a null in its place. The
  // additional entry is a null at the end.
  Heap<FS_INFO *> found(static_cast<FS_INFO **>(calloc(count + 1, sizeof(FS_INFO *))));
  if (!found) return FAIL(kErrNoMemory, "Failed to calloc for FS_INFO pointer array");
  int records = 0;
  for (size_t i = 0; i < count; i++) {
    const auto mount = mountedAt.find(paths->items[i]);
    if (mount == mountedAt.end()) continue;
    found.get()[i] = Describe(*mount->second).release();
    records += found.get()[i] != nullptr;
  }
  *infos = found.release();
  return records;
}

int FSInfoGet(const char *path, FS_INFO **info) {
  if (!path || !info) return FAIL(kErrBadParameter, "bad parameter");
  *info = nullptr;
  StringList paths;
  FS_INFO **infos;
  if (!paths || !paths.Push(path)) return RECORD(kErrNoMemory);
  const int count = FSInfoGetAll(paths.get, &infos);
  if (count < 0) return FAILED("FSInfoGetAll(): rgpFSInfo is NULL");
  // Only the array is freed here; the record goes to the caller. With a count of 0 the first entry
  // is null, and so is the result.
  const Heap<FS_INFO *> array(infos);
  *info = infos[0];
  return count;
}

void FSInfoFree(FS_INFO *info) { free(info); }
