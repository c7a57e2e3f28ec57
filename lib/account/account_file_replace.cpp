/*
 * Puts a finished file in the place of another one, with the mode it shall have.
 */
#include "common/common.h"

#include <tebosdk/account.h>

int TEBOFileReplace(const char *target, const char *path, mode_t mode) {
  const AsRoot root;
  if (INVALID(!target || !path)) return -1;
  // The mode comes before the rename: afterwards, the target would for a moment have the temporary
  // file's mode.
  if (chmod(path, mode) != 0)
    return FAIL(errno == ENOENT || errno == ENOTDIR ? kErrVanished : kErrPermission, "chmod(%s) failed (errno=%m)",
                path);
  if (rename(path, target) != 0)
    return FAIL(errno == EACCES ? kErrPermission : kErrRename, "rename(%s) failed (errno=%m)", path);
  return 0;
}
