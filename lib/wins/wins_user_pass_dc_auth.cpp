#include <tebosdk/net.h>

#include "common/domain_tools.h"
#include "wins/wins_internal.h"

namespace {

// Of the controllers that the join has found the first that answers: each knows the domain's users.
std::string Controller() {
  const AsRoot root;
  const std::string text = ReadFile(kControllerFile).value_or("");
  std::vector<std::string> found;
  for (const std::string_view line : Split(std::string_view(text), "\r\n"))
    for (std::string &address : ControllersIn(line)) found.push_back(std::move(address));
  if (found.size() > 1)
    for (const std::string &address : found)
      if (BlTLIBIsConnected(address.c_str(), 445, 5)) return address;
  return found.empty() ? "" : found[0];
}

}  // namespace

// The controller is asked about the user, as that user. One that takes strangers for its guests would tell them, too: only
// who knows the password can sign what is said.
int BlTLIBUserPassDCAuth(const char *user, const char *password) {
  const AsRoot root;
  if (INVALID(!user || !IsAccountForTools(user) || !password)) return 0;
  const char *domain = strchr(user, '\\'), *name = domain ? domain + 1 : user;
  if (INVALID(!IsAccountForTools(name))) return 0;
  const std::string controller = Controller();
  if (controller.empty()) return RECORD(kErrKeyAbsent), 0;
  const ToolOutput answer = RunWithVariable({ToolAt("/usr/local/bin/net", kNet), "rpc", "user", "info", name, "-U",
                                             user, "-S", controller, "--client-protection=sign"},
                                            std::string("PASSWD=") + password);
  return answer.status == 0 ? 1 : (RECORD(kErrNoSuchUser), 0);
}
