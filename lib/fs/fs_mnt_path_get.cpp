#include "common/common.h"

#include "common/folders.h"
#include "fs/fs_internal.h"

// Of the folders that begin a path the longest is its mount. One that was covered by a later mount further up doesn't
// count: its files have another device number. (Those of btrfs always have.)
std::optional<Mount> MountHolding(const char *path, Place caller) {
  const Heap<char> resolved(realpath(path, nullptr));
  struct stat file;
  if (!resolved || stat(path, &file) != 0) return FAIL_AT(caller, kErrNotFound, "Failed to find %s, errno=%m", path);
  const auto mounts = ReadMounts(caller);
  if (!mounts) return std::nullopt;
  const Mount *found = nullptr;
  const auto rank = [&file](const Mount &mount) { return std::pair(mount.device == file.st_dev, mount.path.size()); };
  for (const Mount &mount : *mounts)
    if (Mount{.path = resolved.get()}.IsBelow(mount.path) && (!found || rank(mount) >= rank(*found))) found = &mount;
  if (!found) return FAIL_AT(caller, kErrNotFound, "No mount holds %s", path);
  return *found;
}

int TEBOFSMntPathGet(const char *path, char *folder, int size) {
  if (!path || !*path || !folder || size < 1) return RECORD(kErrBadParameter);
  struct stat file;
  std::string existing = path;
  if (stat(path, &file) != 0) {  // what is about to be made there will be on the file system of the folder above
    existing.resize(WithoutSlash(existing).size());
    const size_t slash = existing.rfind('/');
    existing = slash == std::string::npos ? "." : existing.substr(0, slash + 1);
  }
  const auto mount = MountHolding(existing.c_str());
  if (!mount) return -1;
  return CopyText(folder, static_cast<size_t>(size), mount->path) ? 0 : RECORD(kErrBufferTooSmall);
}
