#include "common/common.h"

#include <unordered_set>

#include "base/change.h"
#include "common/fields.h"
#include "common/samba/samba_names.h"
#include "common/samba/shares_to_read.h"
#include "common/volumes/share_map.h"
#include "user/user_internal.h"

namespace {

// Shares of disks that are away come back with the lists that they had: a new account must not find itself in those of an
// older one.
int ChangeMappedShares(PTLIBSZHASH replacements) {
  static const std::unordered_set<std::string_view> kLists = {"forbidden",      "invalid users",  "valid users",
                                                              "read list",      "write list",     "tebo:invalid users",
                                                              "tebo:read list", "tebo:write list"};
  const int code = ChangeFile(kShareMap, [replacements](std::string &text) {
    std::string changed;
    int all = 0;
    for (const std::string_view line : Fields(text, '\n')) {
      const size_t equals = line.find('=');
      std::string names;
      int replaced = 0;
      if (equals != std::string_view::npos && kLists.contains(Trim(line.substr(0, equals))))
        names = ReplaceAccounts(ListFromSamba(line.substr(equals + 1)), replacements, &replaced);
      if (replaced == 0) {
        changed.append(line) += '\n';
        continue;
      }
      changed.append(line.substr(0, equals));
      char before = '=';
      for (const std::string_view name : Fields(names, ',')) (changed += std::exchange(before, ',')) += SambaName(name);
      changed += '\n';
      all += replaced;
    }
    text = std::move(changed);
    return all > 0;
  });
  return code && errno != ENOENT ? FAIL(code, "Failed to change %s, errno=%m", kShareMap) : 0;
}

}  // namespace

int TEBOUserModifySmbConf(PTLIBSZHASH replacements) {
  if (INVALID(!replacements) || ChangeMappedShares(replacements) < 0) return -1;
  const ShareDb db(TEBOShareDBOpen());
  if (!db) return RECORD(kErrOpen);
  Share share;
  std::vector<Share> changed;  // stored after the walk, which would meet them again
  bool any = false;
  while (TEBOShareDBCursorGet(db.get(), Out(share)) == 0) {
    any = true;
    int replaced = 0;
    const auto now = [&](const char *list) { return ReplaceAccounts(list, replacements, &replaced); };
    const std::string deny = now(share->szDeny), readWrite = now(share->szReadWrite), readOnly = now(share->szReadOnly);
    if (replaced == 0) continue;
    TEBOSHARE values = *share;
    values.szDeny = deny.c_str();
    values.szReadWrite = readWrite.c_str();
    values.szReadOnly = readOnly.c_str();
    changed.emplace_back(TEBOShareAlloc(&values));
    if (!changed.back()) return FAILED_BY("Failed to change the lists of %s", share->szName);
  }
  if (TLIBCErrGet() != kErrNoMoreRecords) return FAILED_BY("TEBOShareDBCursorGet() error");
  for (const Share &each : changed)
    if (TEBOShareDBSet(db.get(), each->szName, each.get()) < 0)
      return FAILED_BY("TEBOShareDBSet %s failed", each->szName);
  return !any || TEBOShareDBDump(db.get()) == 0 ? 0 : FAILED_BY("TEBOShareDBDump failed");
}
