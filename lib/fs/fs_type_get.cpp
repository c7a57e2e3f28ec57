#include "common/common.h"

#include <linux/magic.h>
#include <sys/statfs.h>

#include "fs/fs_internal.h"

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
    case 0x7366746E:  // today's driver
    case FUSE_SUPER_MAGIC:
      return FS_NTFS;
    case CIFS_SUPER_MAGIC:
    case SMB2_SUPER_MAGIC:  // since that version of the protocol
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

int TypeOfMount(const Mount &mount, uint32_t magic) {
  if (mount.type == "ext4") return FS_EXT4;
  if (mount.type == "fuse.glusterfs") return FS_GLUSTERFS;
  if (mount.type == "fuse.gvfsd-fuse") return FS_GVFS;
  return TypeOfMagic(magic);
}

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
    const auto mount = MountHolding(path);
    if (!mount) return FAILED("Could not find mnt type [%s]", path);
    if (mount->type == "ecryptfs") {
      const AsRoot root;  // what it lies on is closed to users
      return TEBOGetFSType(mount->source.c_str(), 0);
    }
    type = TypeOfMount(*mount, magic);
  }
  errno = 0;
  return type;
}

int TEBOGetFSTypeByFd(int fd) {
  char path[PATH_MAX];
  const std::string link = Format("/proc/%d/fd/%d", getpid(), fd);
  const ssize_t length = readlink(link.c_str(), path, sizeof path - 1);
  if (length < 0) return FAILED("Failed to readlink [%s] %m", link.c_str());
  path[length] = '\0';
  return TEBOGetFSType(path, 0);
}
