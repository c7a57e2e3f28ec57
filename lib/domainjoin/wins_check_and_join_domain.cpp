#include "common/common.h"

#include "domainjoin/domainjoin_internal.h"

namespace {

constexpr char kJoinStep[] = "WINICheckAndJoinDomain";
constexpr int kNobodyThere = 2;

std::string ConfText(const WIN_JOIN_INFO &info, const JoinWay &way) {
  std::string text = way.ads ? "[global]\nsecurity=ads\n" : "[global]\nsecurity=domain\n";
  const auto add = [&](const char *key, const std::string &value) {
    if (!value.empty()) text.append(key).append("=").append(value).append("\n");
  };
  add("workgroup", info.workgroup);
  add("realm", way.ads ? info.realm : "*");
  add("password server", PasswordServers(info));
  if (way.ads && way.sign) add("client ldap sasl wrapping", "sign");
  if (way.oldLogins) add("client NTLMv2 auth", "no");
  // Without the machine's own name and places the membership would be somebody else's.
  for (const char *key : {"clustering", "netbios name", "private dir", "state directory", "cache directory"})
    add(key, SambaGlobal(key).value_or(""));
  return text;
}

int RunJoin(const WIN_JOIN_INFO &info, Arguments arguments) {
  arguments.insert(arguments.begin() + 1, {"join", "-s", kJoinConf});
  const ToolOutput said = RunNetAs(info.user, info.password, arguments, kJoinSeconds);
  const Fd log = Open(kJoinLog, O_WRONLY | O_CREAT | O_APPEND | O_NOFOLLOW, 0600);
  if (!log || !WriteAll(log.Get(), said.text)) LOG(LOG_ERR, "Failed to write %s, errno=%m", kJoinLog);
  if (said.status != 0 && said.text.find("failed to find DC") != std::string::npos) return kNobodyThere;
  return said.status != 0;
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

// 0; 1 when nobody takes the machine, or kNobodyThere; -1 without a configuration for the tool.
int TryToJoin(const WIN_JOIN_INFO &info, const JoinWay &way) {
  if (const int code = ReplaceFile(kJoinConf, ConfText(info, way), 0600, Links::kReplace))
    return FAIL(code, "can't write %s, errno=%m", kJoinConf);
  const int result = way.ads ? !JoinDirectory(info, way.sign) : RunJoin(info, {"rpc"});
  unlink(kJoinConf);
  return result;
}

}  // namespace

int JoinWithTool(const WIN_JOIN_INFO &info, JoinWay &way) {
  const AsRoot root;
  int result = TryToJoin(info, way);
  if (result == 1 && !way.ads) {  // looking for a controller takes minutes: it isn't done again
    way.oldLogins = true;
    result = TryToJoin(info, way);
  }
  if (result < 0) return Stop(kJoinStep, "Error System.");
  if (result > 0) return RECORD(kErrCommand), Stop(kJoinStep, "join domain fail");
  LOG(LOG_INFO, "joined domain %s%s", info.domain, way.sign ? " with signing" : "");
  return 0;
}

int WINICheckAndJoinDomain(const WIN_JOIN_INFO *info, int ads, int sign) {
  if (INVALID(!IsSigned(info))) return -1;
  JoinWay way = {.ads = ads != 0, .sign = sign != 0};
  return JoinWithTool(*info, way);
}
