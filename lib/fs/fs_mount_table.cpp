// Questions that the mount table answers alone.
#include "common/common.h"

#include "common/folders.h"
#include "fs/fs_internal.h"

std::string ResolveFolder(const char *path) {
  // A path that can't be resolved is compared as it was given.
  const Heap<char> resolved(realpath(path, nullptr));
  return std::string(WithoutSlash(resolved ? resolved.get() : path));
}

int TEBOFSIsInMountTable(const char *path) {
  if (!path) return RECORD(kErrBadParameter);
  const auto mounts = ReadMounts();
  if (!mounts) return -1;
  const std::string_view folder = WithoutSlash(path);
  // The search begins at the end, as the latest mount at a folder covers the earlier ones. Links
  // aren't followed: the path has to be spelled as in the table.
  const auto mount = std::find_if(mounts->rbegin(), mounts->rend(), [&](const Mount &m) { return m.path == folder; });
  if (mount == mounts->rend()) return FS_NOT_MOUNTED;
  // The result is the index in the table of names; a mounted type without a name there is still
  // told apart from no mount at all.
  for (int type = 0; type < FS_TYPE_COUNT; type++)
    if (mount->type == rgszFsType[type]) return type;
  return FS_OTHER;
}

int TEBOFSDirIsMntPoint(const char *path) {
  if (!path) return RECORD(kErrBadParameter);
  // The table holds whole paths only, so a relative one is put behind the current folder: "share"
  // in /volume1 becomes "/volume1/share".
  const Heap<char> current(*path == '/' ? nullptr : getcwd(nullptr, 0));
  const int type = TEBOFSIsInMountTable(current ? Format("%s/%s", current.get(), path).c_str() : path);
  return type < 0 ? -1 : type != FS_NOT_MOUNTED;
}

int TEBOIBlPathMounted(const char *path) {
  if (!path) return RECORD(kErrBadParameter);
  const auto mounts = ReadMounts();
  if (!mounts) return -1;
  const Heap<char> resolved(realpath(path, nullptr));
  // Unlike TEBOFSIsInMountTable, links are followed here. A path that doesn't exist is simply not
  // mounted, which gives 0 and not -1.
  return resolved && std::any_of(mounts->begin(), mounts->end(), [&](const Mount &mount) {
           return mount.path == resolved.get() && mount.type != "aufs";
         });
}

int FSPathEnum(const FS_PATH_FILTER *filter, PTLIBSZLIST *folders) {
  const AsRoot root;
  if (!folders || !*folders) return RECORD(kErrBadParameter);
  const auto mounts = ReadMounts();
  if (!mounts) return -1;
  for (const Mount &mount : *mounts) {
    if (mount.type == "aufs") continue;
    // This compares text, not folders: "/volume1" lets "/volume10" through as well.
    if (filter && filter->prefix && !mount.path.starts_with(filter->prefix)) continue;
    if (filter && filter->access && !(filter->access & (mount.IsReadOnly() ? FS_READ_ONLY : FS_READ_WRITE))) continue;
    // The list is the caller's and may move as it grows, hence the pointer to it. After a failure
    // it keeps what was already added.
    if (TLIBCSzListPush(folders, mount.path.c_str()) < 0) return RECORD(kErrNoMemory);
  }
  return 0;
}

static int HasMountBelow(const char *path, unsigned int filter) {
  const auto mounts = ReadMounts();
  if (!mounts) return -1;
  const std::string folder = ResolveFolder(path);
  return std::any_of(mounts->begin(), mounts->end(), [&](const Mount &mount) {
    // With all bits set the type isn't looked up, so types that have no filter bit count, too.
    return mount.type != "aufs" && mount.IsBelow(folder) &&
           (filter == UINT32_MAX || TEBOFSType2fsFilter(mount.type.c_str()) & filter);
  });
}

int TEBOFSHasMountPoint(const char *path) { return path ? HasMountBelow(path, UINT32_MAX) : RECORD(kErrBadParameter); }

int TEBOFSHasMountPointType(const char *path, unsigned int filter) {
  if (!path) return RECORD(kErrBadParameter);
  // Clearing the lowest bit also keeps a filter of all ones from meaning "whatever the type": it
  // becomes 0xFFFFFFFE. A filter of 1 becomes 0 and matches nothing.
  return filter ? HasMountBelow(path, filter & ~1U) : 0;
}
