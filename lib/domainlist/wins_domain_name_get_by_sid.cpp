#include "common/common.h"

#include "common/directory/domain_tools.h"
#include "common/directory/sids.h"
#include "domainlist/domainlist_internal.h"

namespace {

// Where winbind can't name it, the directory may.
int AskDirectory(const char *sid, std::string &name) {
  char domain[129], user[1025], password[1025] = "";
  if (TEBOWinGetWbinfoAuthUser(domain, sizeof domain, user, sizeof user, password, sizeof password) < 0) return -1;
  if (!IsAccountForTools(user)) return RECORD(kErrMalformed);
  const ToolOutput answer = RunNetAs(user, password, {"ads", "sid", sid, "sAMAccountName", "-s", kSambaConf});
  constexpr std::string_view kName = "sAMAccountName: ";
  for (const std::string_view line : answer.Lines())
    if (line.starts_with(kName)) return name = Format("%s\\", domain).append(line.substr(kName.size())), 0;
  return RECORD(kErrNoSid);
}

}  // namespace

int TEBODomainNameGetBySid(const char *sid, char *name, int size) {
  if (INVALID(!sid || strncasecmp(sid, "S-", 2) != 0 || !name || size <= 0)) return -1;
  const AsRoot root;
  const auto answer = AskWinbind("-s", sid);
  if (!answer) return -1;
  std::string found = answer->substr(0, answer->find('\n'));  // LAB\ann 1
  const size_t end = found.rfind(' ');
  if (end != std::string::npos)
    found.resize(end);
  else if (!TEBOWinADSJoined())
    return FAIL(kErrNoSid, "wbinfo Get name fail. sid=%s", sid);
  else if (AskDirectory(sid, found) < 0)
    return FAILED("wbinfo Get name fail. sid=%s", sid);
  return CopyText(name, static_cast<size_t>(size), found) ? 0 : RECORD(kErrNoSpace);
}
