#include "common/common.h"

#include "domainjoin/domainjoin_internal.h"

namespace {

// Without a range nobody of the domain has a number. This one begins above all local ones.
constexpr char kRange[] = "16777216-33554431";

}  // namespace

std::string PasswordServers(const WIN_JOIN_INFO &info) {
  std::string servers;
  for (const std::string &controller : ControllersIn(info.controllers))
    servers.append(servers.empty() ? "" : ",").append(controller);
  if (strchr(info.controllers, '*')) servers += servers.empty() ? "*" : ",*";
  return servers;
}

int WriteDomainKeys(const WIN_JOIN_INFO &info, const JoinWay &way) {
  char workgroup[sizeof info.workgroup];
  CopyText(workgroup, sizeof workgroup, *info.workgroup || way.ads ? info.workgroup : info.domain);
  if (!*workgroup && WINIReadADSWorkgroup(workgroup, sizeof workgroup) < 0) return -1;
  if (!BlTLIBIsWorkGroupName(workgroup)) return FAIL(kErrBadParameter, "The domain has no usable short name");
  return ChangeSambaGlobal([&](SambaSection &global) {
    bool set = global.Set("workgroup", workgroup);
    const auto change = [&](const char *key, const std::string &value) {
      if (value.empty())
        global.Remove(key);
      else
        set = set && global.Set(key, value);
    };
    change("password server", PasswordServers(info));
    change("client ldap sasl wrapping", way.sign ? "sign" : "");
    if (info.join) {
      change("security", way.ads ? "ads" : "domain");
      change("realm", way.ads ? info.realm : "*");
      if (!global[kRangeKey]) change(kRangeKey, kRange);
    } else if (TEBOWinsIsJoined()) {
      if (TEBOWinADSJoined()) change("realm", "*");
      change("security", "user");
      change("password server", "");
    }
    if (info.join || TEBOWinsIsJoined()) change("client NTLMv2 auth", way.oldLogins ? "no" : "");
    return set;
  });
}

int ErrWINISmbConfModify1(const WIN_JOIN_INFO *info, int ads, int sign) {
  if (INVALID(!IsSound(info) || !info->domain)) return -1;
  return WriteDomainKeys(*info, {.ads = ads != 0, .sign = sign != 0});
}

int WINIAdsJoinSetConf(const WIN_JOIN_INFO *info, int sign) {
  if (WINICheckAndJoinDomain(info, 1, sign) < 0) return FAILED("check and join failed (%d)", sign);
  if (ErrWINISmbConfModify1(info, 1, sign) == 0) return 0;
  FAILED("modify configuration failed (%d)", sign);
  return Stop("WINIAdsJoinSetConf", "Error System.");
}
