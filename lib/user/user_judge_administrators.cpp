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
  int valid = 0;
  for (const std::string &name : going)
    valid += TLIBCSzListCaseFind(members.get, name.c_str()) >= 0 && TEBOUserCheckExpired(name.c_str()) == 0 &&
             strcasecmp(name.c_str(), kCentralManagement) != 0;
  if (valid == 0 || valid < TEBOGroupTotalValidLocalAdmin()) return 0;
  return FAIL_AT(caller, kErrNoAdministrator, "No valid administrator would be left");
}
