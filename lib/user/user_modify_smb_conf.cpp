#include "common/common.h"

#include <unordered_set>

#include "base/change.h"
#include "common/fields.h"
#include "common/samba/samba_names.h"
#include "common/samba/shares_to_read.h"
#include "common/volumes/mapped_share.h"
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
    bool any = false;
    for (std::string_view rest = text; !rest.empty();) {
      const std::string_view line = rest.substr(0, rest.find('\n'));
      rest.remove_prefix(std::min(line.size() + 1, rest.size()));
      const size_t equals = std::min(line.find('='), line.size());
      int replaced = 0;
      if (kLists.contains(Trim(line.substr(0, equals)))) {
        const std::string list = ListFromSamba(Trim(line.substr(std::min(equals + 1, line.size()))));
        std::string accounts;
        for (const std::string_view name : Fields(list, ','))
          if (name != "nobody") accounts.append(name) += ',';  // who stands in each list, whoever has that name
        accounts = ReplaceAccounts(accounts, replacements, &replaced);
        if (replaced > 0) {
          changed.append(line.substr(0, equals)).append("=nobody,");
          for (const std::string_view name : Fields(accounts, ',')) changed.append(SambaName(name)) += ',';
          changed += "nobody\n";
          any = true;
        }
      }
      if (replaced == 0) changed.append(line) += '\n';
    }
    text = std::move(changed);
    return any;
  });
  return code && errno != ENOENT ? FAIL(code, "Failed to change %s, errno=%m", kShareMap) : 0;
}

int ChangePresentShares(PTLIBSZHASH replacements) {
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

}  // namespace

int TEBOUserModifySmbConf(PTLIBSZHASH replacements) {
  const AsRoot root;
  if (INVALID(!replacements)) return -1;
  const int present = ChangePresentShares(replacements);  // one that fails doesn't keep the other
  return ChangeMappedShares(replacements) == 0 ? present : -1;
}
