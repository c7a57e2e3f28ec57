// Lists of names alone, of all domains in one file, as winbind gives them.
#include "common/common.h"

#include "domainlist/domainlist_internal.h"

int WINIGetNTData(const WIN_JOIN_INFO *join, int, int ads) {
  if (INVALID(!join)) return -1;
  const struct {
    const char *option, *path;
    int code;
  } lists[] = {{"-u", "/usr/tebo/etc/private/domain_user", kErrNoFreeUid},
               {"-g", "/usr/tebo/etc/private/domain_group", kErrNoFreeGid}};
  const AsRoot root;
  for (const auto &[option, path, noAnswer] : lists) {
    const ToolOutput names = RunForOutput({"/usr/bin/wbinfo", option});
    const int code = ads ? kErrStep : names.status == 1 ? kErrHostDown : names.status == 2 ? noAnswer : kErrStep;
    if (names.status != 0) return FAIL(code, "wbinfo %s failed (%d)", option, names.status);
    // While no controller answers winbind may know nobody, and calls that a success.
    if (names.text.empty()) return FAIL(kErrHostDown, "wbinfo %s gives no names", option);
    if (const int error = ReplaceFile(path, names.text, 0644, Links::kReplace))
      return FAIL(error, "Failed to replace %s, errno=%m", path);
  }
  return 0;
}
