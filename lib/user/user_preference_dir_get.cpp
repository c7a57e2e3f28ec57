#include "common/common.h"

#include "common/accounts/account_folders.h"
#include "user/user_internal.h"

int TEBOUserPreferenceDirGet(const char *name, char *path, int size) {
  if (INVALID(!name || !path || size <= 0)) return -1;
  User user;
  char realName[492];
  if (TEBOUserGet(name, Out(user)) < 0 || TLIBUserRealNameGet(name, realName, sizeof realName) < 0) return -1;
  if (INVALID(!IsEntryName(realName))) return -1;
  if (!CopyText(path, static_cast<size_t>(size), Format("%s/%s", kPreferences, realName)))
    return FAIL(kErrFailure, "No room for the folder of %s", realName);
  if (IsFolder(path)) return 0;
  const std::string older = Format("%s/%s", kPreferences, user->szName);  // as winbind spells it
  const AsRoot root;
  struct stat status;
  if (user->authType == AUTH_DOMAIN && IsEntryName(user->szName) && lstat(older.c_str(), &status) == 0 &&
      S_ISDIR(status.st_mode) && rename(older.c_str(), path) == 0)
    return 0;
  MakePreferenceFolder(path, 0700, user->uid, user->gid);
  return 0;
}
