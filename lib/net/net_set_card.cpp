#include "common/common.h"

#include <tebosdk/steps/net.h>

#include <arpa/inet.h>

#include "common/lines.h"
#include "common/outlive_caller.h"
#include "net/net_internal.h"

namespace {

constexpr char kDhcp[] = "dhcp-client";

std::string OfInterface(const char *interface) { return std::string("IFACE=") + interface; }

std::string ToText(in_addr address) { return TEBONetNtoa(address.s_addr); }

bool ApplyAddress(const char *interface, in_addr ip, in_addr netmask) {
  const in_addr broadcast = {ip.s_addr | ~netmask.s_addr};
  return Run({"/sbin/ifconfig", interface, ToText(ip), "netmask", ToText(netmask), "broadcast", ToText(broadcast)}) ==
         0;
}

// The routes come back at once: whatever follows takes its time, or may be the end of the caller.
bool ChangeAddress(const char *interface, in_addr ip, in_addr netmask) {
  return KeepRoutes(interface, [&] { return ApplyAddress(interface, ip, netmask); });
}

// The files that name this host beside an address.
bool RefreshHostName() {
  char name[65];
  if (gethostname(name, sizeof name) != 0)
    return FAIL(kErrQuery, "gethostname failed.(errno_str=%s)", strerror(errno)), false;
  if (TEBOLnxSetHostname(name) == 0) return true;
  LOG(LOG_ERR, "TEBOLnxSetHostname failed.(%X)", TLIBCErrGet());
  return TLIBCErrGet() == kErrBadHostName;  // another program gave it, and the files never had it
}

// What an interface has in the kernel.
struct LiveAddress {
  in_addr ip, netmask;
  explicit LiveAddress(const char *interface) : ip(), netmask() {
    TLIBNetGetIfCfg(interface, &ip.s_addr, &netmask.s_addr);
  }
};

// Gives an interface back what it had, in its file and in the kernel. What others have set in the file meanwhile stays.
void Restore(const char *interface, const std::string &config, const std::string &refused, const LiveAddress &address) {
  const KeepRecord keep;
  const auto plan = [&]() -> InterfaceConfigs {
    return {{interface, WithLaterChanges(config, refused, ReadInterfaceConfig(interface))}};
  };
  if (ReplaceInterfaceConfigs(plan) < 0) LOG(LOG_ERR, "rename fail.");
  ChangeAddress(interface, address.ip, address.netmask);  // 0.0.0.0 takes the new one away
  GiveRoutesBack();
  if (KeyOf(config, "BOOTPROTO") == "dhcp") Run({"/sbin/start", kDhcp, OfInterface(interface)});
}

}  // namespace

int TEBOILnxSetIPNetmask(const char *interface, const char *ip, const char *netmask) {
  const AsRoot root;
  if (INVALID(!IsInterfaceName(interface) || !ip || !*ip || !netmask || !*netmask)) return -1;
  in_addr address, mask;
  if (!BlTLIBIsValidIpMask(ip, netmask) || !inet_aton(ip, &address) || !inet_aton(netmask, &mask))
    return FAIL(kErrBadAddress, "TEBOILnxGetBCast failed.(strerror=%s)", ip);
  const AddressLock lock(interface);
  if (!lock) return -1;
  const LiveAddress before(interface);
  const bool wasDown = !TEBONetIsIFUp(interface);
  std::string old, now;
  const auto plan = [&]() -> InterfaceConfigs {
    old = ReadInterfaceConfig(interface);
    now = WithKeys(old,
                   {{"DEVICE", interface},
                    {"ONBOOT", "yes"},
                    {"IPADDR", ToText(address)},
                    {"NETMASK", ToText(mask)},
                    {"BOOTPROTO", "static"}},
                   {"MASTER", "SLAVE", kAddressFrom});
    return {{interface, now}};
  };
  plan();
  const bool isDynamic = KeyOf(old, "BOOTPROTO") == "dhcp";
  const auto change = [&]() -> int {
    if (ReplaceInterfaceConfigs(plan) < 0) return FAILED("Set %s error.", interface);
    // The client takes its address along, and the routes with it.
    if (NoteRoutes({interface}) < 0) return Restore(interface, old, now, before), -1;
    if (Run({"/sbin/stop", kDhcp, OfInterface(interface)}) != 0)
      LOG(LOG_ERR, "unable to stop dhcp-client instance on %s", interface);
    const bool isApplied = ChangeAddress(interface, address, mask);
    if (isApplied)
      GiveRoutesBack();
    else
      FAIL(kErrCommand, "system(%s) failed.(strerror=%s)", "/sbin/ifconfig", interface);
    if (isApplied && RefreshHostName()) {
      if (wasDown)
        LeadOnceMore(interface);
      else
        UseStoredGateway();  // a client without an answer had led nowhere
      return 0;
    }
    Restore(interface, old, now, before);
    return -1;
  };
  // Without an address for a moment: that may be the end of a caller whose user came by it.
  const auto result = isDynamic ? OutliveCaller(change) : change();
  if (result) return *result;
  // That process was killed.
  FinishTogether(kInterfaceJournal);
  Restore(interface, old, now, before);
  return -1;
}

int TEBOILnxSetDHCP(const char *interface) {
  const AsRoot root;
  if (INVALID(!IsInterfaceName(interface))) return -1;
  const AddressLock lock(interface);
  if (!lock) return -1;
  const auto plan = [interface]() -> InterfaceConfigs {
    return {{interface,
             WithKeys(ReadInterfaceConfig(interface), {{"DEVICE", interface}, {"ONBOOT", "yes"}, {"BOOTPROTO", "dhcp"}},
                      {"IPADDR", "NETMASK", "MASTER", "SLAVE", kAddressFrom})}};
  };
  const LiveAddress before(interface);
  const auto routes = GatewayRoutesOf({interface});
  if (!routes) return -1;
  const auto takeBack = [&] {  // a client that gets no answer may have taken the address away
    const KeepRecord keep;
    if (before.ip.s_addr != 0 && NoteRoutes({interface}, *routes) == 0) {
      ChangeAddress(interface, before.ip, before.netmask);
      GiveRoutesBack();
    }
    return -1;
  };
  const auto change = [&]() -> int {
    const std::string own = OfInterface(interface);
    if (Run({"/sbin/stop", kDhcp, "STAGE=sdk", own}) != 0)
      LOG(LOG_WARNING, "unable to stop dhcp-client instance on %s", interface);
    if (Run({"/sbin/start", kDhcp, "STAGE=sdk", own}) != 0)
      return FAIL(kErrCommand, "unable to start dhcp-client instance on %s", interface), takeBack();
    if (ReplaceInterfaceConfigs(plan) == 0) return 0;
    LOG(LOG_ERR, "Set %s error.", interface);
    return -2;
  };
  const auto result = OutliveCaller(change);  // its user may come by the address that goes
  return result ? *result : takeBack();
}

int TEBONetSetCard1(const NET_CARD_INFO *card) {
  const AsRoot root;
  if (INVALID(!card || !IsText(card->name) || !IsText(card->ip) || !IsText(card->netmask))) return -1;
  const AddressLock lock(card->name);
  if (!lock) return -1;
  if (!card->isStatic) {
    const int result = TEBOILnxSetDHCP(card->name);
    if (result == 0) NetRoutetableCheck();
    return result;
  }
  if (!BlTLIBIsValidIpMask(card->ip, card->netmask) || TEBOILnxSetIPNetmask(card->name, card->ip, card->netmask) < 0)
    return -1;
  // What a dialled connection would put back when it ends.
  for (const char *backup : {"/etc/ppp/old_gateway.bak", "/etc/resolv.conf.bak"}) unlink(backup);
  const KeepRecord keep;
  NetRoutetableCheck();
  return 0;
}

int TEBOIGetDHCPTestNetInfo(NET_CARD_INFO *card) {
  const AsRoot root;
  if (INVALID(!card || !IsInterfaceName(card->name))) return -1;
  Arguments command = {"/sbin/dhcpcd", "-T", card->name, "-t", "30"};
  const std::string base = std::string("/etc/dhcpc/dhcpcd-") + card->name;
  for (const auto &[file, key] : {std::pair(".clientID", "OPT_CLIENT_ID"), std::pair(".option", "OPT_OPTION")}) {
    const std::string path = base + file;
    if (access(path.c_str(), F_OK) != 0) continue;
    if (access(path.c_str(), R_OK) != 0) return FAIL(kErrRead, "Failed to read %s", key);
    const std::string options = KeyValue(path.c_str(), key).value_or("");
    for (const std::string_view word : Split(std::string_view(options))) command.emplace_back(word);
  }
  if (Run(command) != 0) return FAIL(kErrCommand, "%s failed(%s).", CommandLine(command).c_str(), card->name);
  const std::string lease = LeaseFile(card->name);
  const auto ip = KeyValue(lease.c_str(), "IPADDR"), netmask = KeyValue(lease.c_str(), "NETMASK");
  if (!ip) return FAIL(kErrKeyAbsent, "TLIBCFileGetKeyValue(IPADDR) failed(%X).", kErrKeyAbsent);
  if (!netmask) return FAIL(kErrKeyAbsent, "TLIBCFileGetKeyValue(NETMASK) failed(%X).", kErrKeyAbsent);
  return CopyText(card->ip, sizeof card->ip, *ip) && CopyText(card->netmask, sizeof card->netmask, *netmask)
             ? 0
             : RECORD(kErrBadAddress);
}

int TEBOIIpConflict(const char *interface, const char *ip) {
  const AsRoot root;
  if (INVALID(!IsInterfaceName(interface) || !ip || !*ip)) return -1;
  if (INVALID(TEBONetGetAddrType(ip) != AF_INET)) return -1;  // it could be an option of the tools
  char own[INET_ADDRSTRLEN];
  if (TEBOILnxGetIP(interface, own, sizeof own) < 0) return FAILED("TEBOILnxGetIP failed.(%X)", TLIBCErrGet());
  if (strcmp(own, ip) == 0) return 0;
  const int ping = Run({"/bin/ping", "-c", "1", "-w", "2", ip});
  if (ping < 0) return FAIL(kErrCommand, "system(%s) failed.(strerror=%s)", "/bin/ping", ip);
  // Many hosts drop pings; none can hide who owns an address.
  constexpr char kArping[] = "/usr/bin/arping";
  return ping == 0 ||
         (access(kArping, X_OK) == 0 && Run({kArping, "-q", "-D", "-c", "1", "-w", "2", "-I", interface, ip}) == 1);
}

int NETIGetFirstFromList(const char *path, const char *key, int separator, char *text, int size) {
  const AsRoot root;
  if (INVALID(!path || !key || !text || size < 1)) return -1;
  const int length = TLIBCFileGetKeyValue(path, key, nullptr, 0, 0);
  if (length <= 0) return length;
  std::string value(static_cast<size_t>(length) + 1, '\0');
  TLIBCFileGetKeyValue(path, key, value.data(), length + 1, 0);
  value.resize(strcspn(value.c_str(), std::string(1, static_cast<char>(separator)).c_str()));
  CopyText(text, static_cast<size_t>(size), value);
  return length;
}
