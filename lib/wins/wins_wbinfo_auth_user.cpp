// The account that asks the domain questions. Samba keeps it.
#include "common/common.h"

#include "common/directory/domain_tools.h"
#include "wins/wins_internal.h"

int TEBOWinGetWbinfoAuthUser(char *domain, int domainSize, char *user, int userSize, char *password, int passwordSize) {
  if (INVALID(!domain || domainSize <= 0 || !user || userSize <= 0 || !password || passwordSize <= 0)) return -1;
  const AsRoot root;
  const ToolOutput answer = AskNet({"getauthuser"});
  if (answer.status < 0) return FAILED("get auth user fail");
  const std::string_view line = std::string_view(answer.text).substr(0, answer.text.find('\n'));  // LAB\ann%secret
  const size_t name = line.find('\\') + 1, secret = line.find('%', name);
  if (answer.status != 0 || name == 0) return FAIL(kErrNoSuchUser, "verify auth user fail");
  const auto copy = [](const char *what, char *buffer, int size, std::string_view text) -> int {
    if (CopyText(buffer, static_cast<size_t>(size), text)) return 0;
    return FAIL(kErrNoSpace, "get auth user, %s buffer size not enough", what);
  };
  if (copy("domain", domain, domainSize, line.substr(0, name - 1)) < 0 ||
      copy("user", user, userSize, line.substr(name, secret - name)) < 0)
    return -1;
  return secret == std::string::npos ? 0 : copy("pass", password, passwordSize, line.substr(secret + 1));
}

void TEBOWinSetWbinfoAuthUser(const char *domain, const char *user, const char *password) {
  if (INVALID(!domain || !user || !IsAccountForTools(user) || !password)) return;
  const AsRoot root;
  RunNetAs(user, password, {"setauthuser"});
}
