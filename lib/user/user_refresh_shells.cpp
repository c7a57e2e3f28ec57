#include "common/common.h"

#include <tebosdk/group.h>

#include "user/user_internal.h"

namespace {

// The users whose shell is not theirs, and which one is.
struct Shells {
  StringList admins;
  std::vector<std::pair<std::string, const char *>> wrong;
};

int Compare(TEBOUSER *user, int, void *argument) {
  auto &shells = *static_cast<Shells *>(argument);
  const bool isAdmin = TLIBCSzListCaseFind(shells.admins.get, user->szName) >= 0;
  const bool hasAdmins = strcmp(user->szShell, kAdminShell) == 0;
  if (isAdmin ? !hasAdmins : hasAdmins || !*user->szShell)
    shells.wrong.emplace_back(user->szName, isAdmin ? kAdminShell : kNoLogin);
  return 0;
}

int FindWrong(Shells &shells, Place caller = Here()) {
  if (TEBOGroupListMember("administrators", &shells.admins.get) == 0 &&
      TLIBUserInfoEnum(AUTH_LOCAL, nullptr, 0, -1, Compare, &shells) >= 0)
    return 0;
  LogLineWithRecord(LOG_ERR, caller.file, caller.line, "Failed to list the administrators and their shells");
  return -1;
}

}  // namespace

int RightShells() {
  Shells shells;
  if (FindWrong(shells) < 0) return -1;
  if (shells.wrong.empty()) return 0;
  const UsersToChange users;
  if (!users) return RECORD(kErrOpen);
  for (const auto &[name, shell] : shells.wrong) {
    const auto key = AccountKey(name);
    User user;
    Heap<char> texts;
    if (!key || TEBOUserDbGet(users.db.get(), key->c_str(), Out(user), 0) < 0) return -1;
    const auto shadow = ShadowToChange(users.db.get(), users.secrets.get(), key->c_str(), user->szName, texts);
    if (!shadow) return FAILED_BY("Failed to read the shadow line of %s", name.c_str());
    user->szPasswd = shadow->sp_pwdp;
    user->szShell = const_cast<char *>(shell);
    if (UpdateUser(users.db.get(), users.secrets.get(), key->c_str(), user.get(), nullptr) < 0) return -1;
  }
  return TEBOUserDbDump(users.db.get(), users.secrets.get());
}

int TLIBUserRefreshShells() {
  Shells shells;
  if (FindWrong(shells) < 0) return -1;
  std::vector<User> users;
  std::vector<TEBOUSER *> records;
  for (const auto &[name, shell] : shells.wrong) {
    User user;
    if (TEBOUserGet(name.c_str(), Out(user)) < 0) {
      LOG(LOG_ERR, "TEBOUserGet(%s) failed.", name.c_str());
      continue;
    }
    user->szShell = const_cast<char *>(shell);
    records.push_back(user.get());
    users.push_back(std::move(user));
  }
  return records.empty() || SetShells(records) == 0 ? 0 : FAILED_BY("Failed to change shells");
}
