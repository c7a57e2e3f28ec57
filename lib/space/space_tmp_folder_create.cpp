#include "common/common.h"

#include "space/space_internal.h"

int TEBOSpaceTmpFolderCreate() {
  const AsRoot asRoot;
  constexpr char kFolder[] = "/tmp/space";
  if (mkdir(kFolder, 0755) == 0) return chmod(kFolder, 0755);
  // Anybody may make a folder of this name: only root's is believed.
  struct stat folder;
  if (errno != EEXIST || lstat(kFolder, &folder) != 0)
    return FAIL(kErrMakeFolder, "Failed to mkdir : %s , errno=%m", kFolder);
  if (S_ISDIR(folder.st_mode) && folder.st_uid == 0) return 0;
  errno = ENOTDIR;
  return FAIL(kErrMakeFolder, "Failed to mkdir : %s , errno=%m", kFolder);
}
