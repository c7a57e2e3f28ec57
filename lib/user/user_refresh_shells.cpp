#include <tebosdk/group.h>

#include "user/user_internal.h"

namespace {

constexpr char kShell[] = "/bin/sh", kNoLogin[] = "/sbin/nologin";

// The users whose shell is not theirs, and which one is.
struct Shells {
  StringList admins;
  std::vector<std::pair<std::string, const char *>> wrong;
};

int Compare(TEBOUSER *user, int, void *argument) {
  auto &shells = *static_cast<Shells *>(argument);
  const bool isAdmin = TLIBCSzListCaseFind(shells.admins.get, user->szName) >= 0;
  if (isAdmin != (strcmp(user->szShell, kShell) == 0))
    shells.wrong.emplace_back(user->szName, isAdmin ? kShell : kNoLogin);
  return 0;
}

}  // namespace

int TLIBUserRefreshShells() {
  Shells shells;
  if (TEBOGroupListMember("administrators", &shells.admins.get) < 0)
    return FAILED_BY("TEBOGroupListMember(administrators) failed.");
  if (TLIBUserInfoEnum(AUTH_LOCAL, nullptr, 0, -1, Compare, &shells) < 0) return FAILED_BY("TLIBUserInfoEnum failed.");

  std::vector<User> users;
  std::vector<char *> names;
  std::vector<TEBOUSER *> records;
  for (const auto &[name, shell] : shells.wrong) {
    User user;
    if (TEBOUserGet(name.c_str(), Out(user)) < 0) {
      LOG(LOG_ERR, "TEBOUserGet(%s) failed.", name.c_str());
      continue;
    }
    user->szShell = const_cast<char *>(shell);
    names.push_back(user->szName);
    records.push_back(user.get());
    users.push_back(std::move(user));
  }
  if (records.empty()) return 0;
  Owned<std::remove_pointer_t<PTLIBCMRESULT>, TLIBCMResultFree> results(TLIBCMResultAlloc());
  if (!results) return FAILED_BY("TLIBCMResultAlloc failed.");
  if (TEBOUserSet(names.data(), records.data(), static_cast<int>(records.size()), Out(results)) < 0)
    return FAILED_BY("TEBOUserSet failed.");
  return 0;
}
