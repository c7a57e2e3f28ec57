#include "common/common.h"

#include "common/accounts/privileges.h"
#include "user/user_internal.h"

// Changes a user's rule for each application. 0, or -1 when one of them could not be changed.
static int ChangeAll(const char *name, PTLIBSZLIST apps, int (*change)(const char *, const char *)) {
  int result = 0;
  for (int i = 0; apps && i < apps->count; i++)
    if (change(name, apps->items[i]) < 0) result = -1;
  return result;
}

int TLIBUserPrivilegeModify(char *const *names, const PTLIBSZLIST *allow, const PTLIBSZLIST *deny, int count) {
  if (INVALID(!names || (!allow && !deny) || count < 1)) return -1;
  int result = 0;
  for (int i = 0; i < count; i++) {
    if (!names[i] || IsAdmin(names[i]) || IsGuest(names[i])) continue;
    if (allow && ChangeAll(names[i], allow[i], TLIBAppPrivUserAddOne) < 0) result = -1;
    if (deny && ChangeAll(names[i], deny[i], TLIBAppPrivUserDenyOne) < 0) result = -1;
  }
  return result;
}

int TLIBUserPrivilegeModifyOne(const char *name, PTLIBSZLIST allow, PTLIBSZLIST deny) {
  if (INVALID(!name || (!allow && !deny))) return -1;
  char *const names[] = {const_cast<char *>(name)};
  return TLIBUserPrivilegeModify(names, &allow, &deny, 1);
}

int TLIBUserPrivilegeAddOne(const char *name, const char *app) { return TLIBAppPrivUserAddOne(name, app); }
int TLIBUserPrivilegeDelOne(const char *name, const char *app) { return TLIBAppPrivUserDenyOne(name, app); }
