#include "common/common.h"

#include <tebosdk/group.h>
#include <tebosdk/user.h>

#include <array>

#include "share/share_internal.h"

namespace {

// What the lists say, unless the folder's access-control list decides; an SHARE_PRIV_ value, 0 when nobody names the user.
// `test` asks that list.
template <class Test, class Lists>
int Decide(const TEBOSHARE &share, const Test &test, const Lists &lists) {
  if (share.status & SHARE_FORBIDDEN) return SHARE_PRIV_NONE;
  int privilege = 0;
  if (share.status & SHARE_WINDOWS) {
    char path[PATH_MAX];
    const bool isLocked = share.status & SHARE_ENCRYPTED && share.status & SHARE_LOCKED;
    if (isLocked && TLIBShareEncryptPathGet(share.szPath, path, sizeof path) < 0) return -1;
    const int allowed = test(isLocked ? path : share.szPath);
    int onlyAcl = 0;
    if (TLIBShareIsOnlyAcl(&share, &onlyAcl) < 0) return -1;
    if (allowed == SHARE_PRIV_NONE || (onlyAcl && allowed < 0)) return SHARE_PRIV_NONE;
    if (onlyAcl) privilege = allowed;
  }
  if (!privilege) privilege = lists();
  return privilege == SHARE_PRIV_WRITE && share.status & SHARE_READ_ONLY ? int{SHARE_PRIV_READ} : privilege;
}

struct PrivilegeList {
  int privilege;
  const char *names;
};

std::array<PrivilegeList, 3> ListsOf(const TEBOSHARE &share) {
  return {
      {{SHARE_PRIV_NONE, share.szDeny}, {SHARE_PRIV_WRITE, share.szReadWrite}, {SHARE_PRIV_READ, share.szReadOnly}}};
}

int LocalPrivilege(const char *user, const TEBOSHARE &share) {
  for (const auto &[privilege, names] : ListsOf(share)) {
    const Listed listed = names ? IsUserInList(user, names) : Listed::kNo;
    // When it can't be found out whether the user is among the denied ones, the user is denied.
    if (listed == Listed::kYes || (listed == Listed::kUnknown && privilege == SHARE_PRIV_NONE)) return privilege;
  }
  return 0;
}

bool IsNamed(const char *names, const char *user, PTLIBSZLIST groups, bool asGroup) {
  for (const std::string_view each : NamesIn(names ? names : "")) {
    const std::string entry(each);
    if (entry.starts_with('@') != asGroup) continue;
    if (asGroup ? TLIBCSzListCaseFind(groups, entry.c_str() + 1) >= 0
                : TLIBCUnicodeUTF8StrCaseCmp(user, entry.c_str()) == 0)
      return true;
  }
  return false;
}

}  // namespace

int TEBOShareUGPrivGetLocal(const char *user, const TEBOSHARE *share, SHARE_PRIVILEGE *privilege) {
  if (INVALID(!user || !share || !privilege)) return -1;
  const auto test = [&](const char *path) { return TLIBShareUserACLPrivGet(user, path); };
  const int result = Decide(*share, test, [&] { return LocalPrivilege(user, *share); });
  if (result < 0) return -1;
  privilege->result = result;
  return 0;
}

int TEBOShareUGPrivGet(const char *user, const TEBOSHARE *share, PTLIBSZLIST groups, SHARE_PRIVILEGE *privilege) {
  if (INVALID((!user && !groups) || !share || !privilege)) return -1;
  *privilege = {};
  const auto lists = [&] {
    int strongest = 0;
    for (const auto &[value, names] : ListsOf(*share)) {
      if (user && !privilege->byName && IsNamed(names, user, groups, false)) privilege->byName = value;
      if (groups && !privilege->byGroup && IsNamed(names, user, groups, true)) privilege->byGroup = value;
      strongest = std::max({strongest, privilege->byName, privilege->byGroup});
    }
    return strongest;
  };
  const auto test = [&](const char *path) { return user ? TLIBShareUserACLPrivGet(user, path) : -1; };
  const int result = Decide(*share, test, lists);
  if (result < 0) return -1;
  privilege->result = result;
  return 0;
}

int TEBOShareUserPrivGet(const char *user, const TEBOSHARE *share) {
  if (INVALID(!user || !share)) return SHARE_PRIV_NONE;
  SHARE_PRIVILEGE privilege = {};
  if (TEBOGetAuthType(user) == AUTH_LOCAL) {
    if (TEBOShareUGPrivGetLocal(user, share, &privilege) < 0)
      return FAILED_BY("TEBOShareUGPrivGetLocal failed. [%s] [%s]", user, share->szName), SHARE_PRIV_NONE;
  } else {
    const Owned<TLIBSZLIST, TLIBCSzListFree> groups(TLIBGroupInfoListGet(user, 1));
    if (!groups) {
      LogLineWithRecord(LOG_INFO, __FILE_NAME__, __LINE__, "Failed to get user group list. [%s]", user);
      return SHARE_PRIV_NONE;
    }
    if (TEBOShareUGPrivGet(user, share, groups.get(), &privilege) < 0)
      return FAILED_BY("TEBOShareUGPrivGet failed. [%s] [%s]", user, share->szName), SHARE_PRIV_NONE;
  }
  return privilege.result ? privilege.result : SHARE_PRIV_NONE;
}

int TLIBShareIsOnlyAcl(const TEBOSHARE *share, int *onlyAcl) {
  if (!share || !onlyAcl) return RECORD(kErrBadParameter);
  constexpr uint32_t kAll = SHARE_ACL | SHARE_WINDOWS | SHARE_SKIP_LISTS;
  *onlyAcl = (share->status & kAll) == kAll;
  return 0;
}
