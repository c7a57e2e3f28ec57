#include "common/common.h"

#include "common/accounts/account_folders.h"
#include "group/group_internal.h"

int TEBOGroupPreferenceDirGet(const char *name, char *path, int size) {
  const AsRoot root;
  if (INVALID(!name || !path || size <= 0 || !IsEntryName(name))) return -1;
  uint32_t gid;
  if (TEBOGroupGetGID(name, &gid) < 0) return -1;
  if (!CopyText(path, static_cast<size_t>(size), Format("%s/@%s", kPreferences, name)))
    return FAIL(kErrFailure, "No room for the folder of %s", name);
  struct stat status;
  if (lstat(path, &status) != 0) MakePreferenceFolder(path, 0770, 0, gid);
  return 0;
}
