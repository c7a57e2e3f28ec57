/*
 * Turns errno values into the library's own error codes, separately for the source and the target
 * of a copy, and looks up file system types. What TargetErrorCode does not list itself goes on to
 * SourceErrorCode, so a case changed there can change the answer for both sides.
 */
#include "common/common.h"

#include "copy/copy_internal.h"

int SourceErrorCode(int error, int missing, int other) {
  switch (error) {
    case EPERM:
    case EACCES:
      return kErrPermission;
    case ENOENT:
      return missing;
    case EIO:
    case ENXIO:
      return kErrDevice;
    case EHOSTDOWN:
      return kErrHostDown;
    default:
      return other;
  }
}

int TargetErrorCode(int error, int missing) {
  switch (error) {
    case EINVAL:
      return kErrPermission;
    case EEXIST:
      return kErrExists;
    case EISDIR:
      return kErrIsFolder;
    case ENOSPC:
      return kErrNoSpace;
    case EDQUOT:
      return kErrQuota;
    case EROFS:
      return kErrReadOnly;
    case ENAMETOOLONG:
      return kErrNameTooLong;
    default:
      return SourceErrorCode(error, missing);
  }
}

int MetadataErrorCode() {
  const int code = TLIBCErrGet();
  return code == kErrNoSpace || code == kErrQuota ? code : int{kErrCopy};
}

bool FindCopyType(const std::string &path, int *type) {
  // A type of 0 or more was handed in or found before, so it isn't looked up again.
  if (*type >= 0) return true;
  *type = TEBOGetFSType(path.c_str(), 0);
  if (*type >= 0 || errno == 0) return true;
  const int error = errno;
  LOG(LOG_ERR, "failed to statfs %s, reason=[(%d)%m]", path.c_str(), error);
  if (error == EACCES) RECORD(kErrPermission);
  if (error == ENOENT || error == EIO || error == ENOTDIR) RECORD(kErrNotFound);
  return false;
}
