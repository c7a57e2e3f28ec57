#include "common/common.h"

#include <tebosdk/group.h>

#include "user/user_internal.h"

int JudgeAdministrators(const std::vector<std::string> &going, Place caller) {
  constexpr char kAdministrators[] = "administrators", kCentralManagement[] = "TebomarkKRL";
  if (going.empty()) return 0;
  StringList members;
  if (TEBOGroupListMember(kAdministrators, &members.get) < 0) {
    LogLineWithRecord(LOG_ERR, caller.file, caller.line, "Failed to list member of '%s'", kAdministrators);
    return -1;
  }
  const auto goes = [&](const char *member) {
    return std::any_of(going.begin(), going.end(),
                       [&](const std::string &name) { return TLIBCUnicodeUTF8StrCaseCmp(name.c_str(), member) == 0; });
  };
  int valid = 0;
  for (const char *member : members)
    valid += strcasecmp(member, kCentralManagement) != 0 && goes(member) && TEBOUserCheckExpired(member) == 0;
  if (valid == 0 || valid < TEBOGroupTotalValidLocalAdmin()) return 0;
  return FAIL_AT(caller, kErrNoAdministrator, "No valid administrator would be left");
}
