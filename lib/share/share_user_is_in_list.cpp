#include "common/common.h"

#include <tebosdk/group.h>
#include <tebosdk/user.h>

#include "share/share_internal.h"

namespace {

constexpr uint32_t kUsersGid = 100;

bool IsSame(const char *name, const std::string &other) { return TLIBCUnicodeUTF8StrCaseCmp(name, other.c_str()) == 0; }

}  // namespace

Listed IsUserInList(const char *user, const char *list) {
  Owned<TEBOUSER, TEBOUserFree> account;
  Owned<TEBOGROUP, TEBOGroupFree> group;
  Listed answer = Listed::kNo;
  for (const std::string_view each : NamesIn(list)) {
    const std::string entry(each);
    if (!entry.starts_with('@')) {
      if (IsSame(user, entry)) return Listed::kYes;
      continue;
    }
    const std::string name = entry.substr(1);
    if (TEBOGetAuthType(name.c_str()) != TEBOGetAuthType(user)) continue;
    if (!account && TEBOUserGet(user, Out(account)) < 0) return Listed::kUnknown;
    if (account->gid == kUsersGid && IsSame("users", name)) return Listed::kYes;
    if (TEBOGroupGet(name.c_str(), Out(group)) < 0) {
      if (TLIBCErrGet() != kErrNoSuchGroup) answer = Listed::kUnknown;
      continue;
    }
    if (account->gid == group->gid) return Listed::kYes;
    for (char **member = group->rgszMember; *member; member++)
      if (IsSame(user, *member)) return Listed::kYes;
  }
  return answer;
}

int BlSDKUserIsInList(const char *user, const char *list) {
  if (!user || !list) return RECORD(kErrBadParameter), 0;
  return IsUserInList(user, list) == Listed::kYes;
}

int TEBOShareUGIsInList(const char *name, PTLIBSZHASH groups, const char *list) {
  if (INVALID(!name || !groups || !list)) return -1;
  for (const std::string_view each : NamesIn(list)) {
    const std::string entry(each);
    if (!entry.starts_with('@')) {
      if (IsSame(name, entry)) return 1;
    } else if (const auto key = ShareKey(entry.c_str() + 1); key && TLIBCSzHashGetValue(groups, key->c_str())) {
      return 1;
    }
  }
  return 0;
}
