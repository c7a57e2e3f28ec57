/*
 * Sets a mode by path or, without one, by descriptor; where ACLs are supported or the type is FAT,
 * NTFS, remote or an image, it reports success and changes nothing.
 */
#include "common/common.h"

#include <teboacl.h>
#include <tebosdk/fs.h>

int TEBOFSAclChmodWithFS(const char *path, int fd, mode_t mode, int type) {
  if (TEBOACLIsSupport(path, fd, 2, type) > 0 || type == FS_VFAT || type == FS_NTFS || TEBOFSIsRemoteFS(type) ||
      TEBOFSIsImageFS(type))
    return 0;
  if (path) return chmod(path, mode);
  return fd < 0 ? RECORD(kErrBadParameter) : fchmod(fd, mode);
}

int TEBOFSAclChmod(const char *path, int fd, mode_t mode) {
  return TEBOFSAclChmodWithFS(path, fd, mode, path ? TEBOGetFSType(path, 0) : TEBOGetFSTypeByFd(fd));
}
