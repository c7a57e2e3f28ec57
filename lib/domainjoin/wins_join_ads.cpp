// The way into an Active Directory.
#include "common/common.h"

#include <arpa/inet.h>
#include <tebosdk/net.h>

#include "domainjoin/domainjoin_internal.h"

namespace {

constexpr char kAdsStep[] = "WINIAdsJoin";

// The domain's name in the directory: given, or what a controller says.
std::string FindRealm(const WIN_JOIN_INFO &info) {
  if (*info.realm) return info.realm;
  std::vector<Arguments> questions;
  for (const std::string &controller : ControllersIn(info.controllers)) questions.push_back({"-S", controller});
  if (*info.workgroup) questions.insert(questions.end(), {{"-w", info.workgroup}, {"-S", info.workgroup}});
  for (const std::string &controller : ControllersIn(info.kdcs)) questions.push_back({"-S", controller});
  for (const Arguments &question : questions)
    if (std::string realm = FactIn(AskDomain(question), "Realm"); !realm.empty()) return realm;
  return strchr(info.domain, '.') ? info.domain : "";
}

// Another machine of the name would be thrown out of the directory's DNS.
void CheckHostRecord(const char *realm) {
  char name[64];
  if (WinsNetbiosNameGet(name) < 0) return;
  std::vector<NET_LOOKUP_ADDR> known(20);
  std::vector<NET_INTERFACE_INFO> interfaces(NET_INTERFACES_MAX);
  const KeepRecord keep;
  const int count =
      TEBONetLookupIP(Format("%s.%s", name, realm).c_str(), known.data(), static_cast<int>(known.size()), 0);
  const int own = count > 0 ? TLIBNetGetInterfaceInfo(interfaces.data(), NET_INTERFACES_MAX, NET_KIND_BONDS) : 0;
  if (own < 1) return;
  for (int i = 0; i < own; i++)
    for (int j = 0; j < count; j++)
      if (strcmp(interfaces[static_cast<size_t>(i)].ip, known[static_cast<size_t>(j)].address) == 0) return;
  LOG(LOG_ERR, "DNS server exist [%s] record, but it seems like an another client", realm);
}

}  // namespace

int JoinActiveDirectory(WIN_JOIN_INFO &info, JoinWay &way) {
  const std::string realm = FindRealm(info);
  if (realm.empty()) return 1;
  if (TLIBCUnicodeUTF8StrUpper(realm.c_str(), info.realm, sizeof info.realm) < 0)
    return Stop(kAdsStep, "Error System.");
  LOG(LOG_INFO, "ads join: use FQDN=%s", info.realm);
  *info.kdcs = '\0';
  if (TEBOWinISearchLDAP(info.realm) == 1) TEBOWinIGetKDCIP(info.kdcs, sizeof info.kdcs);
  if (!*info.workgroup && WINIWorkgroup(info.workgroup, sizeof info.workgroup,
                                        Format("%s,%s,%s", info.controllers, info.kdcs, info.realm).c_str()) < 0)
    return FAILED("ads join: query netbios name failed");
  if (WinsHostNameDCCheck(info.workgroup) == 1) return Stop(kAdsStep, "Invalid workgroup name.");
  CheckHostRecord(info.realm);

  const bool named = !ControllersIn(info.controllers).empty();
  if (WINIDoKrb5Login(&info, named) < 0 && (!named || !strchr(info.controllers, '*') || WINIDoKrb5Login(&info, 0) < 0))
    return FAILED("krb5 login failed");
  way.ads = true;
  if (JoinWithTool(info, way) < 0) {
    way.sign = true;
    if (JoinWithTool(info, way) < 0) return FAILED("ads join failed");
  }
  char controller[256];
  if (TEBOWinDomainInfoDCGet("ads:dc_name", "ads:mtime", controller, sizeof controller) != 1 ||
      BlTLIBIsConnected(controller, 445, 5))
    return 0;
  FAIL(kErrHostDown, "445/tcp for DC [%s] is unreachable. Please check your network or firewall settings.", controller);
  return Stop("TEBOWinJoin1", "445/tcp is unreachable for DC. Please check the network and firewall settings.");
}

int JoinOlderDomain(WIN_JOIN_INFO &info, JoinWay &way) {
  constexpr char kOlder[] = "WININt4Join";
  if (!*info.workgroup &&
      WINIWorkgroup(info.workgroup, sizeof info.workgroup, Format("%s,%s", info.controllers, info.kdcs).c_str()) < 0)
    return FAILED("rpc join: query netbios name failed");
  if (WinsHostNameDCCheck(info.workgroup) == 1) return Stop(kOlder, "Invalid workgroup name.");
  if (JoinWithTool(info, way) < 0) return FAILED("rpc join failed");
  char controller[256];
  if (TEBOWinDomainInfoDCGet("rpc:desthost", "rpc:mtime", controller, sizeof controller) == 1 &&
      !BlTLIBIsConnected(controller, 445, 5))
    LOG(LOG_ERR, "445/tcp for DC [%s] is unreachable. Please check your network or firewall settings.", controller);
  return 0;
}

std::string FindControllers(const WIN_JOIN_INFO &info) {
  std::string found = "\n";
  bool answers = false;
  const auto add = [&](const std::vector<std::string> &controllers) {
    for (const std::string &controller : controllers) {
      in_addr ip;
      if (inet_pton(AF_INET, controller.c_str(), &ip) != 1 || found.find("\n" + controller + "\n") != std::string::npos)
        continue;
      const bool isFirst = !answers && BlTLIBIsConnected(controller.c_str(), 445, 5);
      answers |= isFirst;
      found.insert(isFirst ? 1 : found.size(), controller + "\n");
    }
  };
  add(ControllersIn(Format("%s,%s", info.controllers, info.kdcs)));
  for (const char *kind : {"dc", "pdc"})
    if (!answers) {
      const ToolOutput answer = AskNet({"lookup", kind, info.workgroup});
      const auto lines = answer.Lines();
      add({lines.begin(), lines.end()});
    }
  return found.substr(1);
}
