#include "common/common.h"

#include <linux/magic.h>
#include <mntent.h>
#include <sys/statfs.h>
#include <tebosdk/fs.h>

namespace {

int TypeOfMagic(uint32_t magic) {
  switch (magic) {
    case MSDOS_SUPER_MAGIC:
      return FS_VFAT;
    case EXT4_SUPER_MAGIC:
    case NFS_SUPER_MAGIC:
    case TMPFS_MAGIC:
      return FS_EXT3;
    case BTRFS_SUPER_MAGIC:
      return FS_BTRFS;
    case 0x2FC12FC1:
      return FS_ZFS;
    case 0x5346544E:
    case FUSE_SUPER_MAGIC:
      return FS_NTFS;
    case 0xFF534D42:
      return FS_CIFS;
    case 0x482B:
      return FS_HFSPLUS;
    case ISOFS_SUPER_MAGIC:
      return FS_ISO9660;
    case UDF_SUPER_MAGIC:
      return FS_UDF;
    case 0x24051905:
      return FS_UBIFS;
    default:
      return FS_UNKNOWN;
  }
}

struct CallEndmntent {
  void operator()(FILE *table) const { endmntent(table); }
};

struct Mount {
  std::string folder, type, source;
};

bool Holds(std::string_view folder, std::string_view path) {
  if (folder == "/") return true;
  return path.starts_with(folder) && (path.size() == folder.size() || path[folder.size()] == '/');
}

// The mount that holds a path: the deepest folder, and of several mounts on it the last.
std::optional<Mount> MountOf(const char *path) {
  const Heap<char> resolved(realpath(path, nullptr));
  const std::unique_ptr<FILE, CallEndmntent> table(setmntent("/proc/self/mounts", "re"));
  if (!resolved || !table) return std::nullopt;
  std::optional<Mount> found;
  mntent entry;
  char buffer[8192];
  while (getmntent_r(table.get(), &entry, buffer, sizeof buffer))
    if (Holds(entry.mnt_dir, resolved.get()) && (!found || strlen(entry.mnt_dir) >= found->folder.size()))
      found = {entry.mnt_dir, entry.mnt_type, entry.mnt_fsname};
  return found;
}

}  // namespace

int TEBOGetFSType(const char *path, int orCurrentFolder) {
  if (!path && !orCurrentFolder) return errno = EINVAL, -1;
  struct statfs status;
  if (!path || statfs(path, &status) != 0) {
    if (path && (errno != ENOENT || !orCurrentFolder)) return -1;
    path = ".";
    if (statfs(path, &status) != 0) return FAILED("statfs failed");
  }
  const auto magic = static_cast<uint32_t>(status.f_type);
  int type = TypeOfMagic(magic);
  if (magic == EXT4_SUPER_MAGIC || magic == FUSE_SUPER_MAGIC || magic == ECRYPTFS_SUPER_MAGIC) {
    const auto mount = MountOf(path);
    if (!mount) return FAILED("Could not find mnt type [%s]", path);
    if (mount->type == "ext4") type = FS_EXT4;
    if (mount->type == "fuse.glusterfs") type = FS_GLUSTERFS;
    if (mount->type == "fuse.gvfsd-fuse") type = FS_GVFS;
    if (mount->type == "ecryptfs") return TEBOGetFSType(mount->source.c_str(), 0);
  }
  errno = 0;
  return type;
}
