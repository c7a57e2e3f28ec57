#include "domainjoin/domainjoin_internal.h"

namespace {

constexpr char kJoinStep[] = "WINICheckAndJoinDomain";

std::string ConfText(const WIN_JOIN_INFO &info, bool ads, bool sign, bool oldLogins) {
  std::string text = ads ? "[global]\nsecurity=ads\n" : "[global]\nsecurity=domain\n";
  const auto add = [&](const char *key, const std::string &value) {
    if (!value.empty()) text.append(key).append("=").append(value).append("\n");
  };
  add("workgroup", info.workgroup);
  add("realm", ads ? info.realm : "*");
  add("password server", PasswordServers(info));
  if (ads && sign) add("client ldap sasl wrapping", "sign");
  if (oldLogins) add("client NTLMv2 auth", "no");
  // Without the machine's own name and places the membership would be somebody else's.
  for (const char *key : {"clustering", "netbios name", "private dir", "state directory", "cache directory"})
    add(key, SambaGlobal(key).value_or(""));
  return text;
}

int RunJoin(const WIN_JOIN_INFO &info, Arguments arguments) {
  arguments.insert(arguments.begin() + 1, {"join", "-s", kJoinConf});
  const ToolOutput said = RunNetAs(info.user, info.password, arguments);
  const Fd log = Open(kJoinLog, O_WRONLY | O_CREAT | O_APPEND | O_NOFOLLOW, 0600);
  if (!log || !WriteAll(log.Get(), said.text)) LOG(LOG_ERR, "Failed to write %s, errno=%m", kJoinLog);
  return said.status;
}

bool JoinDirectory(const WIN_JOIN_INFO &info, bool sign) {
  const auto tryAt = [&](const Arguments &controller) {
    Arguments join = {"ads"};
    join.insert(join.end(), controller.begin(), controller.end());
    if (RunJoin(info, join) == 0) return true;
    join.emplace_back("-k");  // with the ticket
    return sign && RunJoin(info, join) == 0;
  };
  if (tryAt({})) return true;
  for (const std::string &controller : ControllersIn(info.controllers))
    if (tryAt({"-S", controller})) return true;
  return false;
}

// 0; 1 when nobody takes the machine; -1 without a configuration for the tool.
int TryToJoin(const WIN_JOIN_INFO &info, bool ads, bool sign, bool oldLogins) {
  if (const int code = ReplaceFile(kJoinConf, ConfText(info, ads, sign, oldLogins), 0600, Links::kReplace))
    return FAIL(code, "can't write %s, errno=%m", kJoinConf);
  const bool joined = ads ? JoinDirectory(info, sign) : RunJoin(info, {"rpc"}) == 0;
  unlink(kJoinConf);
  return !joined;
}

}  // namespace

int JoinWithTool(const WIN_JOIN_INFO &info, bool ads, bool sign, bool *oldLogins) {
  const AsRoot root;
  *oldLogins = false;
  int result = TryToJoin(info, ads, sign, false);
  if (result == 1 && !ads) result = TryToJoin(info, ads, sign, *oldLogins = true);
  if (result < 0) return Stop(kJoinStep, "Error System.");
  if (result > 0) return RECORD(kErrCommand), Stop(kJoinStep, "join domain fail");
  LOG(LOG_INFO, "joined domain %s%s", info.domain, sign ? " with signing" : "");
  return 0;
}

int WINICheckAndJoinDomain(const WIN_JOIN_INFO *info, int ads, int sign) {
  if (INVALID(!IsSigned(info))) return -1;
  bool oldLogins;
  return JoinWithTool(*info, ads, sign, &oldLogins);
}
