#include "common/common.h"

#include <tebosdk/copy.h>
#include <tebosdk/share.h>

#include "common/folders.h"
#include "common/tree.h"

int TEBOShareSetDestFolder(const char *path, int keep, mode_t mode) {
  const AsRoot root;
  if (INVALID(!path || !*path)) return -1;
  const bool exists = IsFolder(path);
  if (exists && keep) return 0;
  if (exists && RemoveTree(path) < 0) return FAILED("Failed to rmdir : %s", path);
  const bool made = mkdir(path, mode) == 0 && chmod(path, mode) == 0;  // whatever the umask leaves of it
  if (made || (exists && errno == EEXIST)) return 0;
  return FAIL(errno == ENOSPC ? int{kErrNoSpace} : kErrMakeFolder, "Failed to mkdir : %s , reason=%s", path,
              strerror(errno));
}
