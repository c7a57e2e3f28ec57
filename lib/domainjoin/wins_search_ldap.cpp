#include "common/common.h"

#include "domainjoin/domainjoin_internal.h"

int TEBOWinISearchLDAP(const char *realm) {
  if (INVALID(!realm || !*realm || *realm == '-')) return 0;
  const AsRoot root;
  const ToolOutput found = AskNet({"lookup", "ldap", realm});
  if (found.status != 0) return FAILED("lookup ldap fail,name=%s", realm), 0;
  const int code = ReplaceFile(kControllersFile, found.text);
  return code ? (FAIL(code, "Failed to write %s, errno=%m", kControllersFile), 0) : 1;
}
