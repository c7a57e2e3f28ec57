/*
 * Lists user accounts, either by calling a visitor for each or by collecting their names. `Users`
 * tells the shared walking templates how to read, free and filter a user. The public functions
 * check their arguments, turn a prefix or a substring into a pattern with two flags and start the
 * walk. The variants without a domain pass null for it.
 */
#include "common/common.h"

#include "user/user_internal.h"

namespace {

struct Users {
  using Record = TEBOUSER;
  using Database = UsersToRead;
  static constexpr int kDomainType = 0;
  static constexpr auto kIds = &USER_DB::uid;
  static constexpr auto Get = ListedUser;
  static constexpr auto Free = TEBOUserFree;
  // Both numbers are UINT32_MAX, which TEBOUserGetUGID refuses to hand out as a uid or gid.
  static int AllocNobody(TEBOUSER **user) {
    return TEBOUserAlloc(user, "nobody", nullptr, UINT32_MAX, UINT32_MAX, nullptr, nullptr, nullptr, -1, 0, nullptr);
  }
  static bool IsListed(const std::string &, unsigned uid) { return !IsSystemAccount(uid) && uid != 50000; }
};

}  // namespace

// Only the name is put in upper case here. With fIgnoreCase the pattern must already be in upper
// case: "ADM" finds "admin", "adm" doesn't. A name without a key matches nothing, and an empty
// pattern matches every other name.
int TEBOUGNameMatch(UG_ENUM_OPTION *option, const char *name) {
  if (INVALID(!option || !option->szPattern || !name || !*name)) return 0;
  std::string text = name;
  if (option->fIgnoreCase) {
    const auto upper = AccountKey(text);
    if (!upper) return 0;
    text = *upper;
  }
  return option->fPrefix ? text.starts_with(option->szPattern) : text.find(option->szPattern) != std::string::npos;
}

int TEBOUserCoreEnum(UG_ENUM_OPTION *option, TEBOUSER_VISIT visit, void *argument) {
  if (INVALID(!option || !visit)) return -1;
  return AccountWalk<Users>(*option, visit, argument, Here()).Run();
}

// A limit of -1 means no limit, and lower values are refused.
int TLIBUserInfoEnum(uint32_t authType, const char *domain, int start, int limit, TEBOUSER_VISIT visit,
                     void *argument) {
  if (INVALID(!IsListable(authType) || start < 0 || limit < -1 || !visit)) return -1;
  return WalkAccounts<Users>(authType, domain, {}, start, limit, visit, argument);
}

// The 1 behind the prefix asks for a match at the start of the name; TLIBUserInfoEnumBySubstr
// passes 0 to find the text anywhere.
int TLIBUserInfoEnumByPrefix(uint32_t authType, const char *domain, int start, int limit, const char *prefix,
                             int ignoreCase, TEBOUSER_VISIT visit, void *argument) {
  if (INVALID(!IsListable(authType) || start < 0 || limit < -1 || !prefix || !visit)) return -1;
  return WalkAccounts<Users>(authType, domain, {prefix, 1, ignoreCase}, start, limit, visit, argument);
}

int TLIBUserInfoEnumBySubstr(uint32_t authType, const char *domain, int start, int limit, const char *text,
                             int ignoreCase, TEBOUSER_VISIT visit, void *argument) {
  if (INVALID(!IsListable(authType) || start < 0 || limit < -1 || !text || !visit)) return -1;
  return WalkAccounts<Users>(authType, domain, {text, 0, ignoreCase}, start, limit, visit, argument);
}

// The caller brings the list: a null `*names` is refused, not allocated here.
int TLIBUserEnum(PTLIBSZLIST *names, uint32_t authType, const char *domain) {
  if (INVALID(!names || !*names || !IsListable(authType))) return -1;
  return ListAccountNames<Users>(names, authType, domain, {});
}

int TLIBUserEnumByPrefix(PTLIBSZLIST *names, uint32_t authType, const char *domain, const char *prefix,
                         int ignoreCase) {
  if (INVALID(!names || !*names || !IsListable(authType) || !prefix)) return -1;
  return ListAccountNames<Users>(names, authType, domain, {prefix, 1, ignoreCase});
}

int TLIBUserEnumBySubstr(PTLIBSZLIST *names, uint32_t authType, const char *domain, const char *text, int ignoreCase) {
  if (INVALID(!names || !*names || !IsListable(authType) || !text)) return -1;
  return ListAccountNames<Users>(names, authType, domain, {text, 0, ignoreCase});
}

int TEBOUserEnum(PTLIBSZLIST *names, uint32_t authType) { return TLIBUserEnum(names, authType, nullptr); }

int TEBOUserEnumByPrefix(PTLIBSZLIST *names, uint32_t authType, const char *prefix, int ignoreCase) {
  return TLIBUserEnumByPrefix(names, authType, nullptr, prefix, ignoreCase);
}

int TEBOUserEnumBySubstr(PTLIBSZLIST *names, uint32_t authType, const char *text, int ignoreCase) {
  return TLIBUserEnumBySubstr(names, authType, nullptr, text, ignoreCase);
}
