/*
 * Moves an interface between the IPv6 modes and keeps the choice as keys in the interface's
 * configuration file. TEBONetIPv6ConfSet holds a turn for the interface while one of the Set
 * functions changes the kernel's state and stores the mode. When one of them fails and the file is
 * still as it was, ApplyIpv6Config brings the stored settings back into force. ApplyIpv6ConfigsOn
 * does the same for several interfaces and the networks on them, and TEBONetIPv6ConfGet reads the
 * keys without touching the kernel.
 */
#include "common/common.h"

#include <arpa/inet.h>
#include <netinet/icmp6.h>
#include <sys/socket.h>

#include "base/change.h"
#include "base/deadline.h"
#include "common/turn.h"
#include "net/net_internal.h"

namespace {

// The IPV6_ mode constants index this array, so its order must follow theirs. The same words are
// written to the file and looked up again by FindMode.
constexpr const char *kModes[] = {"auto", "off", "dhcp", "static", "auto_dhcp"};
constexpr char kMode[] = "IPV6INIT", kAddress[] = "IPV6ADDR", kPrefix[] = "IPV6PREFIXLENG",
               kGateway[] = "IPV6_DEFAULTGW";

// A file that can't be read gives empty text, so callers see it like one that has no keys.
std::string ReadConfig(const char *interface) { return ReadFile(InterfaceFile(interface)).value_or(""); }

// Ignores case and gives -1 for empty or unknown text. ApplyIpv6Config turns that into auto, while
// ApplyIpv6ConfigsOn passes over the interface.
int FindMode(const std::string &text) {
  for (int mode = IPV6_AUTO; mode <= IPV6_AUTO_DHCP; mode++)
    if (strcasecmp(text.c_str(), kModes[mode]) == 0) return mode;
  return -1;
}

int Store(const char *interface, const ConfigKeys &set, const std::vector<std::string_view> &gone = {}) {
  const int code = ChangeFile(InterfaceFile(interface),
                              [&](std::string &text) {
                                text = WithKeys(text, set, gone);
                                return true;
                              },
                              {.create = true});
  return code ? FAIL(code, "Fail to set key %s, %s", kMode, InterfaceFile(interface).c_str()) : 0;
}

// Routers tell of themselves every ten minutes or so, and the kernel asks for them only when an interface comes up.
void AskForRouters(const char *interface) {
  // A socket that could not be opened shows up when sending fails, which is only a warning, since
  // routers also announce themselves unasked.
  const Fd socket(::socket(AF_INET6, SOCK_RAW | SOCK_CLOEXEC, IPPROTO_ICMPV6));
  constexpr int kHops = 255;  // with fewer it would come from elsewhere
  setsockopt(socket.Get(), IPPROTO_IPV6, IPV6_MULTICAST_HOPS, &kHops, sizeof kHops);
  // The checksum can stay zero, because the kernel fills it in on raw ICMPv6 sockets.
  nd_router_solicit question = {};
  question.nd_rs_type = ND_ROUTER_SOLICIT;
  sockaddr_in6 routers = {};
  routers.sin6_family = AF_INET6;
  // ff02::2 means the routers of whichever link the packet leaves by, so the scope has to name the
  // interface.
  routers.sin6_scope_id = if_nametoindex(interface);
  inet_pton(AF_INET6, "ff02::2", &routers.sin6_addr);
  if (sendto(socket.Get(), &question, sizeof question, 0, reinterpret_cast<const sockaddr *>(&routers),
             sizeof routers) < 0)
    LOG(LOG_WARNING, "Failed to ask for routers on %s: %m", interface);
}

int AcceptRouters(const char *interface, bool accept) {
  // Set before accept_ra, so that the first announcement let in already meets the right rule for
  // default routes. Only a failure of accept_ra itself counts.
  SetIpv6Switch(interface, "accept_ra_defrtr", accept);
  // With 2 the kernel listens to routers even when this machine forwards packets, with 1 it would
  // stop then.
  if (!SetIpv6Switch(interface, "accept_ra", accept ? 2 : 0))
    return FAIL(kErrWrite, "Failed to %s ipv6 accept_ra", accept ? "enable" : "disable");
  // Asked after the switch is on, or the answer would be ignored.
  if (accept) AskForRouters(interface);
  return 0;
}

// The address that was set by hand goes when another source takes over, and not before that is stored.
int TakeOver(const char *interface, int mode) {
  // Read before Store replaces the mode, because only the old mode tells whether the address was
  // in force. The address keys stay in the file: after static, auto, dhcp the last step finds
  // "auto" and deletes nothing.
  const std::string before = ReadConfig(interface), ip = KeyOf(before, kAddress);
  if (Store(interface, {{kMode, kModes[mode]}}) < 0) return -1;
  if (FindMode(KeyOf(before, kMode)) != IPV6_STATIC || ip.empty()) return 0;
  const int prefix = ParseNumber(KeyOf(before, kPrefix)).value_or(128);
  // The new mode is stored by now, so an address that won't go is logged and doesn't make the
  // change fail.
  if (TEBONetIPv6IPAction(IPV6_DELETE, interface, ip.c_str(), prefix, nullptr) != 0)
    LOG(LOG_ERR, "Fail to delete ipv6 address %s, %s", interface, ip.c_str());
  return 0;
}

// How many addresses another host has already, or -1.
int CountTaken(const char *interface) {
  WaitForIpv6(interface, 0);
  NET_V6_ADDR_INFO first;
  // There is room for one entry, so the log names a single address. A positive count travels up
  // through SetDhcp or SetStatic and becomes the result of TEBONetIPv6ConfSet.
  const int taken = TEBONetIPv6RemoveDADFailedIP(interface, &first, 1);
  if (taken < 0) return FAILED("failed to run ipv6 dad failed ip");
  if (taken > 0) LOG(LOG_ERR, "ipv6 dad fail, ip:%s, pxleng:%d", first.address, first.prefixLength);
  return taken;
}

int SetAuto(const char *interface) {
  // The client is stopped only after the mode is stored, so a failed write leaves it running.
  if (TEBONetIpv6Enable(interface) < 0 || TakeOver(interface, IPV6_AUTO) < 0) return -1;
  Dhcpv6Stop(interface, DHCPV6_ADDRESS);
  return AcceptRouters(interface, true);
}

int SetOff(const char *interface) {
  // Stored first: if that fails, nothing on the interface has changed yet.
  if (Store(interface, {{kMode, kModes[IPV6_OFF]}}) < 0) return -1;
  Dhcpv6Stop(interface, DHCPV6_ADDRESS);
  return TEBONetIpv6Disable(interface);
}

std::vector<std::string> GlobalAddresses(const char *interface) {
  std::vector<std::string> addresses;
  // Link-local addresses are left out, as they come with IPv6 itself and not from a mode. A list
  // that can't be read counts as empty.
  for (const NET_V6_ADDR_INFO &each : ReadIpv6Addresses(interface).value_or(std::vector<NET_V6_ADDR_INFO>()))
    if (each.scope != IFA_LINK) addresses.emplace_back(each.address);
  return addresses;
}

// A server takes its time to answer. A later address is the client's affair.
void WaitForLease(const char *interface, const std::vector<std::string> &before) {
  const auto isNew = [&](const std::string &each) {
    return std::find(before.begin(), before.end(), each) == before.end();
  };
  // Looks once before the first sleep and gives up after about five seconds, without telling the
  // caller which it was. If 2001:db8::5 was there before, 2001:db8::9 ends the wait and
  // 2001:db8::5 does not.
  for (Deadline end(5);;) {
    const auto now = GlobalAddresses(interface);
    if (std::any_of(now.begin(), now.end(), isNew) || !end.Sleep()) return;
  }
}

int SetDhcp(const char *interface) {
  if (TEBONetIpv6Enable(interface) < 0) return -1;
  Dhcpv6Stop(interface, DHCPV6_ADDRESS);
  // Noted between the stop and the start, so that whatever the new client brings counts as new.
  const auto before = GlobalAddresses(interface);
  int result = Dhcpv6Start(interface, DHCPV6_ADDRESS) < 0 ? FAILED("Fail to start DHCP:%s", interface) : 0;
  if (result == 0) {
    WaitForLease(interface, before);
    result = CountTaken(interface);
  }
  // The mode is stored only when no address turned out to be taken. Until then the file still
  // describes the old source.
  if (result == 0) result = TakeOver(interface, IPV6_DHCP);
  // The comma keeps the first result: with one address taken the client is stopped and 1 is
  // returned.
  if (result != 0) return Dhcpv6Stop(interface, DHCPV6_ADDRESS), result;
  return AcceptRouters(interface, true);
}

int SetAutoDhcp(const char *interface) {
  if (TEBONetIpv6Enable(interface) < 0) return -1;
  Dhcpv6Stop(interface, DHCPV6_ADDRESS);
  // The client is started for DHCPV6_INFO and not for an address, so there is no lease to wait for
  // and no check for taken addresses as in SetDhcp.
  if (Dhcpv6Start(interface, DHCPV6_INFO) < 0) return FAILED("Fail to start DHCP:%s", interface);
  if (TakeOver(interface, IPV6_AUTO_DHCP) < 0) return Dhcpv6Stop(interface, DHCPV6_INFO), -1;
  return AcceptRouters(interface, true);
}

// The address alone, without those and the routes that came from elsewhere.
void DropOthers(const char *interface, const std::string &ip) {
  const KeepRecord keep;
  // Stopped before the addresses go, so that it can't put one back meanwhile.
  Dhcpv6Stop(interface, DHCPV6_ADDRESS);
  // The texts are compared as they are, so ip has to come from Canonical.
  for (const NET_V6_ADDR_INFO &each : ReadIpv6Addresses(interface).value_or(std::vector<NET_V6_ADDR_INFO>()))
    if (each.scope != IFA_LINK && ip != each.address)
      TEBONetIPv6IPAction(IPV6_DELETE, interface, each.address, each.prefixLength, nullptr);
  // Limited to routes learnt from router announcements, so one that SetStatic has just added
  // stays.
  Run({"/sbin/ip", "-6", "route", "flush", "proto", "ra", "dev", interface});
}

// The address as the kernel writes it.
std::string Canonical(const char *ip) {
  // "2001:DB8:0:0::1" becomes "2001:db8::1". Text that is no IPv6 address becomes empty.
  in6_addr address;
  char text[INET6_ADDRSTRLEN] = "";
  if (inet_pton(AF_INET6, ip, &address) == 1) inet_ntop(AF_INET6, &address, text, sizeof text);
  return text;
}

// 0 when the interface has the address and no other host, else as TEBONetIPv6ConfSet.
int AddAddress(const char *interface, const std::string &ip, int prefix) {
  const auto addresses = ReadIpv6Addresses(interface);
  // Not knowing the addresses is a failure here, since adding blindly could clash with one that
  // exists.
  if (!addresses) return -1;
  const auto same = std::find_if(addresses->begin(), addresses->end(),
                                 [&ip](const NET_V6_ADDR_INFO &each) { return ip == each.address; });
  if (same != addresses->end()) {
    if (same->prefixLength == prefix)  // one that a router gave would end with its time
      return Run({"/sbin/ip", "-6", "addr", "replace", Format("%s/%d", ip.c_str(), prefix), "dev", interface}) == 0
                 ? 0
                 : -1;
    // An address can be on an interface only once, whatever its prefix. To go from /64 to /48 the
    // old entry has to leave first.
    TEBONetIPv6IPAction(IPV6_DELETE, interface, same->address, same->prefixLength, nullptr);
  }
  if (TEBONetIPv6IPAction(IPV6_ADD, interface, ip.c_str(), prefix, nullptr) != 0)
    return FAIL(kErrCommand, "Fail to add ipv6 address %s, %s", interface, ip.c_str());
  return CountTaken(interface);
}

// The interface has its new address before it loses others.
int SetStatic(const char *interface, const char *ip, int prefix, const char *gateway) {
  constexpr int kIsLinkLocal = 2, kOtherNetwork = 3;
  // The arguments are checked before the interface is touched. The codes 2 and 3 reach the caller
  // of TEBONetIPv6ConfSet beside 0, -1 and the count of taken addresses.
  if (!ip || TEBONetGetAddrType(ip) != AF_INET6) return FAIL(kErrBadAddress, "IPv6 address illegal %s", ip ? ip : "");
  if (INVALID(prefix < 1 || prefix > 128)) return -1;
  // Ten bits cover fe80 to febf, so fe90::5 is refused as well.
  if (TEBONetIPv6IsSameSubnet(ip, "fe80::1", 10) == 1)
    return LOG(LOG_ERR, "Cannot set link local address manually"), kIsLinkLocal;
  const bool hasGateway = gateway && *gateway;
  if (hasGateway && TEBONetGetAddrType(gateway) != AF_INET6) {
    FAIL(kErrBadAddress, "IPv6 router address illegal %s", gateway);
    return FAILED("Fail to set IPv6 router");
  }
  // For 2001:db8:1::5/64 the gateway 2001:db8:1::1 is near and 2001:db8:2::1 is not. A link-local
  // gateway is near to any address.
  const bool isNear = hasGateway && (TEBONetIPv6IsSameSubnet(gateway, "fe80::1", 10) == 1 ||
                                     TEBONetIPv6IsSameSubnet(gateway, ip, prefix) == 1);

  const std::string address = Canonical(ip);
  // Taken before anything changes, so that undoing below removes the address only if this call
  // brought it.
  const auto before = GlobalAddresses(interface);
  if (TEBONetIpv6Enable(interface) < 0) return -1;
  if (const int result = AddAddress(interface, address, prefix)) return result;
  if (AcceptRouters(interface, false) < 0) return -1;
  // A gateway that fails here doesn't end the change: the address is still stored, without the
  // gateway, and the error is reported after that.
  const bool isLed = isNear && TEBONetIPv6IPAction(IPV6_ADD, interface, ip, prefix, gateway) == 0;
  ConfigKeys keys = {{kMode, kModes[IPV6_STATIC]}, {kAddress, ip}, {kPrefix, std::to_string(prefix)}};
  if (isLed) keys.emplace_back(kGateway, gateway);
  if (Store(interface, keys, {kGateway}) < 0) {
    // Undone in reverse order, the gateway before the address it was added with.
    if (isLed) TEBONetIPv6IPAction(IPV6_DELETE, interface, ip, prefix, gateway);
    if (std::find(before.begin(), before.end(), address) == before.end())
      TEBONetIPv6IPAction(IPV6_DELETE, interface, ip, prefix, nullptr);
    return FAILED("Fail to set ipv6 static key values");
  }
  // Only now, with the new address stored, may the others go.
  DropOthers(interface, address);
  if (isLed) return 0;
  if (isNear) {
    FAIL(kErrCommand, "Fail to add ipv6 router %s, v6ip %s, dev %s", gateway, ip, interface);
    return FAILED("Fail to set IPv6 router");
  }
  // Without a near gateway an earlier default route must not stay. "exact" keeps the flush from
  // taking more specific routes too.
  Run({"/sbin/ip", "-6", "route", "flush", "exact", "default", "dev", interface});
  return hasGateway ? (LOG(LOG_ERR, "Gateway IP and IPv6 Addr is not the same subnet"), kOtherNetwork) : 0;
}

}  // namespace

void ApplyIpv6Config(const char *interface) {
  const KeepRecord keep;
  const std::string config = ReadConfig(interface), type = KeyOf(config, kMode);
  const int mode = std::max(FindMode(type), int{IPV6_AUTO});  // as at the start of the machine
  if (mode == IPV6_OFF) {
    TEBONetIpv6Disable(interface);
    return;
  }
  const std::string ip = KeyOf(config, kAddress), gateway = KeyOf(config, kGateway);
  AcceptRouters(interface, mode != IPV6_STATIC);
  if (mode == IPV6_DHCP) RenewDhcpv6Lease(interface);
  if (mode != IPV6_STATIC) return;
  const int prefix = ParseNumber(KeyOf(config, kPrefix)).value_or(128);
  // The result is not looked at, so an address that is still there doesn't keep the gateway from
  // being added.
  TEBONetIPv6IPAction(IPV6_ADD, interface, ip.c_str(), prefix, nullptr);
  if (!gateway.empty()) TEBONetIPv6IPAction(IPV6_ADD, interface, ip.c_str(), prefix, gateway.c_str());
}

void ApplyIpv6ConfigsOn(std::vector<std::string> interfaces) {
  const KeepRecord keep;
  // The loop runs over the list that NetworksOn returned, so adding to interfaces inside it is
  // harmless. The networks come after the interfaces that carry them.
  for (const NET_VLAN_INFO &each : NetworksOn(interfaces).value_or(std::vector<NET_VLAN_INFO>()))
    interfaces.emplace_back(each.name);
  for (const std::string &each : interfaces)
    if (FindMode(KeyOf(ReadConfig(each.c_str()), kMode)) >= 0 && HasOwnAddresses(each.c_str()))
      ApplyIpv6Config(each.c_str());
}

int TEBONetIPv6ConfSet(int mode, const char *interface, const char *ip, int prefixLength, const char *gateway) {
  const AsRoot root;
  // The name becomes part of a path below, so it is checked first. The range check leaves only
  // IPV6_AUTO_DHCP for the default branch.
  if (INVALID(!IsInterfaceName(interface) || mode < IPV6_AUTO || mode > IPV6_AUTO_DHCP)) return -1;
  const Turn turn(Format("/run/ipv6.%s", interface), 60);  // of two at once, each would take the other's address away
  if (!turn) return -1;
  // Compared after a failure. If an address was taken, the file is unchanged and the old settings
  // are applied again; if only the gateway was refused, the file has the new address, which stays.
  const std::string before = ReadConfig(interface);
  int result;
  switch (mode) {
    case IPV6_AUTO:
      result = SetAuto(interface);
      break;
    case IPV6_OFF:
      return SetOff(interface);
    case IPV6_DHCP:
      result = SetDhcp(interface);
      break;
    case IPV6_STATIC:
      result = SetStatic(interface, ip, prefixLength, gateway);
      break;
    default:
      result = SetAutoDhcp(interface);
  }
  // What was stored is in force, the rest was refused.
  if (result != 0 && ReadConfig(interface) == before) ApplyIpv6Config(interface);
  return result;
}

// Returns 1 with stored settings, 0 when there is no file or no mode in it, and a failure
// otherwise. The mode is off without a file, but auto when only the key is absent.
int TEBONetIPv6ConfGet(const char *interface, int *mode, char *ip, int ipSize, int *prefixLength, char *gateway,
                       int gatewaySize) {
  const AsRoot root;
  // 46 bytes is INET6_ADDRSTRLEN, which holds the longest IPv6 text with its end.
  if (INVALID(!IsInterfaceName(interface) || !mode || !ip || !prefixLength || !gateway || ipSize < 46 ||
              gatewaySize < 46))
    return -1;
  *prefixLength = -1;
  *mode = IPV6_AUTO;
  *ip = *gateway = '\0';
  const std::string path = InterfaceFile(interface);
  if (access(path.c_str(), F_OK) != 0) return *mode = IPV6_OFF, 0;
  const auto config = ReadFile(path);
  if (!config) return FAIL(kErrRead, "can not get ipv6 key value %s, %s,", kMode, path.c_str());
  const std::string type = KeyOf(*config, kMode), prefix = KeyOf(*config, kPrefix);
  if (type.empty()) return LOG(LOG_INFO, "no ipv6 configtype, first time set IPv6"), 0;
  *mode = FindMode(type);
  if (*mode < 0) return FAIL(kErrMalformed, "ipv6 init type undefined %s, %s,", type.c_str(), path.c_str());
  // Without the key the prefix length stays -1.
  if (!prefix.empty() && sscanf(prefix.c_str(), "%d", prefixLength) != 1)
    return FAIL(kErrMalformed, "not valid prefix length %s, %s,", prefix.c_str(), path.c_str());
  const bool fits = CopyText(ip, static_cast<size_t>(ipSize), KeyOf(*config, kAddress)) &&
                    CopyText(gateway, static_cast<size_t>(gatewaySize), KeyOf(*config, kGateway));
  return fits ? 1 : RECORD(kErrMalformed);
}

int TEBONetIpv6SetPersistedLinkLocal(const char *interface, int persist) {
  const AsRoot root;
  if (INVALID(!IsInterfaceName(interface))) return -1;
  // Who was here before may have been killed, or refused, before the kernel knew.
  if (TEBONetIpv6IsPersistedLinkLocal(interface) != !!persist && SetPersistedLinkLocal(interface, persist) < 0)
    return FAILED("Failed to set %s to %d.", interface, persist);
  // In the other modes IPv6 is on already, so the stored setting is enough.
  const bool isOff = FindMode(KeyOf(ReadConfig(interface), kMode)) == IPV6_OFF;
  if (!isOff || access(Format("/proc/sys/net/ipv6/conf/%s", interface).c_str(), F_OK) != 0) return 0;
  // Routers are refused before IPv6 comes up, or an interface whose mode is off could get more
  // than its link-local address.
  const int result = persist && AcceptRouters(interface, false) < 0 ? -1 : TEBOLnxIPv6ProcAction(interface, !persist);
  return result < 0 ? FAILED("Failed to set persisted link local on %s", interface) : 0;
}
