#include "common/domain_tools.h"
#include "wins/wins_internal.h"

// The controller is asked about the user, as that user.
int BlTLIBUserPassDCAuth(const char *user, const char *password) {
  if (INVALID(!user || !IsAccountForTools(user) || !password)) return 0;
  char controller[16];
  if (TLIBWinIGetPDCIP(controller) < 0) return RECORD(kErrKeyAbsent), 0;
  const char *domain = strchr(user, '\\'), *name = domain ? domain + 1 : user;
  if (INVALID(!IsAccountForTools(name))) return 0;
  const ToolOutput answer =
      RunWithVariable({ToolAt("/usr/local/bin/net", kNet), "rpc", "user", "info", name, "-U", user, "-S", controller},
                      std::string("PASSWD=") + password);
  return answer.status == 0 ? 1 : (RECORD(kErrNoSuchUser), 0);
}
