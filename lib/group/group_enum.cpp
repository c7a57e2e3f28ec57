#include "common/common.h"

#include "group/group_internal.h"

namespace {

struct Groups {
  using Record = TEBOGROUP;
  using Database = GroupsToRead;
  static constexpr int kDomainType = 1;
  static constexpr auto kIds = &GROUP_DB::gid;
  static constexpr auto Get = TEBOGroupDbGet;
  static constexpr auto Free = TEBOGroupFree;
  static int AllocNobody(TEBOGROUP **group) {
    const char *const none = nullptr;
    return TEBOGroupAlloc(group, "nobody", UINT32_MAX, &none);
  }
  static constexpr auto IsListed = IsListedGroup;
};

}  // namespace

int TEBOGroupCoreEnum(UG_ENUM_OPTION *option, TEBOGROUP_VISIT visit, void *argument) {
  if (INVALID(!option || !visit)) return -1;
  return AccountWalk<Groups>(*option, visit, argument, Here()).Run();
}

int TLIBGroupInfoEnumBySubstr(uint32_t authType, const char *domain, int start, int limit, const char *text,
                              int ignoreCase, TEBOGROUP_VISIT visit, void *argument) {
  if (INVALID(!IsListable(authType) || start < 0 || limit < -1 || !text || !visit)) return -1;
  return WalkAccounts<Groups>(authType, domain, {text, 0, ignoreCase}, start, limit, visit, argument);
}

int TLIBGroupEnum(PTLIBSZLIST *names, uint32_t authType, const char *domain) {
  if (INVALID(!names || !*names || !IsListable(authType))) return -1;
  return ListAccountNames<Groups>(names, authType, domain, {});
}

int TLIBGroupEnumByPrefix(PTLIBSZLIST *names, uint32_t authType, const char *domain, const char *prefix,
                          int ignoreCase) {
  if (INVALID(!names || !*names || !IsListable(authType) || !prefix)) return -1;
  return ListAccountNames<Groups>(names, authType, domain, {prefix, 1, ignoreCase});
}

int TLIBGroupEnumBySubstr(PTLIBSZLIST *names, uint32_t authType, const char *domain, const char *text, int ignoreCase) {
  if (INVALID(!names || !*names || !IsListable(authType) || !text)) return -1;
  return ListAccountNames<Groups>(names, authType, domain, {text, 0, ignoreCase});
}

int TEBOGroupEnum(PTLIBSZLIST *names, uint32_t authType) { return TLIBGroupEnum(names, authType, nullptr); }

int TEBOGroupEnumByPrefix(PTLIBSZLIST *names, uint32_t authType, const char *prefix, int ignoreCase) {
  return TLIBGroupEnumByPrefix(names, authType, nullptr, prefix, ignoreCase);
}

int TEBOGroupEnumBySubstr(PTLIBSZLIST *names, uint32_t authType, const char *text, int ignoreCase) {
  return TLIBGroupEnumBySubstr(names, authType, nullptr, text, ignoreCase);
}

int TEBOGroupTotalNum(uint32_t authType) {
  if (INVALID(!(authType & AUTH_ALL))) return -1;
  const auto none = [](TEBOGROUP *, int, void *) { return 0; };
  return WalkAccounts<Groups>(authType, nullptr, {}, 0, 0, none, nullptr);
}
