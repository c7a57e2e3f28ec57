#include "common/common.h"

#include <tebosdk/home.h>

#include "common/accounts/homes.h"
#include "ldap/ldap_internal.h"

int TEBOLDAPHomeCreate() {
  char suffix[1024], upper[1024];
  if (TEBOLDAPLoginSuffixGet(suffix, sizeof suffix) < 0) return FAILED_BY("TEBOLDAPDomainName failed.");
  if (strchr(suffix, '/')) return FAIL(kErrMalformed, "Not a name of a folder: %s", suffix);
  if (TLIBCUnicodeUTF8StrUpper(suffix, upper, sizeof upper) < 0)
    return FAILED_BY("TLIBCUnicodeUTF8StrUpper failed. [%s]", suffix);
  const std::string path = Format("%s/@LH-%s", kLocalHomes, upper);
  const AsRoot root;
  struct stat old;
  if (lstat(path.c_str(), &old) == 0) {
    if (S_ISDIR(old.st_mode)) return 0;
    if (unlink(path.c_str()) != 0) return FAIL(kErrUnlink, "unlink[%s] failed. %m", path.c_str());
  }
  if (mkdir(path.c_str(), 0755) == 0) return chmod(path.c_str(), 0755) == 0 ? 0 : RECORD(kErrMakeFolder);
  return errno == EEXIST ? 0 : FAIL(kErrMakeFolder, "mkdir domain user home folder[%s] failed. %m", path.c_str());
}

int TEBOLDAPUserHomePathGet(const char *user, char *path, int size) { return TEBOServiceHomePathGet(user, path, size); }

int TEBOLDAPUserHomePathGetEx(const char *user, int, int, char *path, int size) {
  return TEBOServiceHomePathGet(user, path, size);
}
