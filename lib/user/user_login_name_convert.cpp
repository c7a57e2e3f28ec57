#include "common/common.h"

#include <tebosdk/ldap.h>

#include "user/user_internal.h"

namespace {

// The name that somebody in a directory or a domain has when he logs in with a short one.
bool IsKnownAs(const char *fullName, char *newName, size_t size) {
  User user;
  if (TEBOUserGetNss(fullName, Out(user)) < 0) return false;
  return CopyText(newName, size, user->szName);
}

}  // namespace

int TEBOUserLoginNameConvert(const char *name, char *newName, size_t size) {
  if (INVALID(!newName || size == 0)) return -1;
  const std::string given = name ? name : newName;
  User user;
  if (TEBOGetAuthType(given.c_str()) != AUTH_LOCAL || TEBOUserGetLocal(given.c_str(), Out(user)) == 0) return 0;
  // While it can't be found out whether the name is a local user's, it isn't taken for another one's.
  if (TLIBCErrGet() != kErrNoSuchUser) return FAILED_BY("Failed to look %s up", given.c_str());

  char fullName[1024], domain[256];
  if (TEBOLDAPIsBinded(nullptr) && TEBOLDAPCatName(fullName, sizeof fullName, nullptr, given.c_str()) == 0 &&
      IsKnownAs(fullName, newName, size))
    return 1;
  int joined = 0, winbind = 0;
  if (WINIQuery1(domain, sizeof domain, &joined, &winbind) == 0 && joined && winbind &&
      IsKnownAs(Format("%s\\%s", domain, given.c_str()).c_str(), newName, size))
    return 1;
  return RECORD(kErrNoSuchUser);
}
