#include "common/common.h"

#include <tebosdk/net.h>

#include "common/directory/domain_tools.h"
#include "common/time_limit.h"
#include "wins/wins_internal.h"

namespace {

// Those that the join has found: each knows the domain's users.
std::vector<std::string> Controllers() {
  const std::string text = ReadFile(kControllerFile).value_or("");
  std::vector<std::string> found;
  for (const std::string_view line : Split(std::string_view(text), "\r\n"))
    for (std::string &address : ControllersIn(line)) found.push_back(std::move(address));
  return found;
}

// Whether a controller has said yes or no. One that says no isn't to be followed by the next one, which would say so, too,
// until the account is locked.
bool HasAnswered(const ToolOutput &answer) {
  constexpr std::string_view kStatus = "NT_STATUS_";
  constexpr std::string_view kSilent[] = {"IO_TIMEOUT", "CONNECTION_", "HOST_UNREACHABLE", "NETWORK_UNREACHABLE"};
  constexpr int kTimeUp = 124, kKilled = 128 + 9;
  if (answer.status <= 0) return answer.status == 0;
  if (answer.status == kTimeUp || answer.status == kKilled) return false;
  const size_t at = answer.text.find(kStatus);
  if (at == std::string::npos) return answer.text.find("Failed to connect") == std::string::npos;
  const std::string_view why = std::string_view(answer.text).substr(at + kStatus.size());
  return std::none_of(std::begin(kSilent), std::end(kSilent),
                      [why](std::string_view silent) { return why.starts_with(silent); });
}

}  // namespace

// The controller is asked about the user, as that user. One that takes strangers for its guests would answer them, too:
// so signing is required, which takes the password.
int BlTLIBUserPassDCAuth(const char *user, const char *password) {
  const AsRoot root;
  if (INVALID(!user || !IsAccountForTools(user) || !password)) return 0;
  const char *domain = strchr(user, '\\'), *name = domain ? domain + 1 : user;
  if (INVALID(!IsAccountForTools(name))) return 0;
  const std::vector<std::string> controllers = Controllers();
  if (controllers.empty()) return RECORD(kErrKeyAbsent), 0;
  for (const std::string &controller : controllers) {
    if (controllers.size() > 1 && !BlTLIBIsConnected(controller.c_str(), 445, 5)) continue;
    const Arguments question = {
        ToolAt("/usr/local/bin/net", kNet), "rpc", "user", "info", name, "-U", user, "-S", controller,
        "--client-protection=sign"};
    const ToolOutput answer = RunWithVariable(WithinSeconds(60, question), std::string("PASSWD=") + password);
    if (answer.status == 0) return 1;
    if (HasAnswered(answer)) break;
  }
  return RECORD(kErrNoSuchUser), 0;
}
