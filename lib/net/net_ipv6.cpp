#include "common/common.h"

#include <arpa/inet.h>

#include "base/pause.h"
#include "common/turn.h"
#include "net/net_internal.h"

namespace {

constexpr char kLinkLocal[] = "/usr/tebo/etc/ipv6_persisted_link_local.conf";
constexpr int kFailed = 0x08, kTentative = 0x40;  // duplicate addresses are looked for first

}  // namespace

const int IFA_LINK = 0x20;

std::optional<std::vector<NET_V6_ADDR_INFO>> ReadIpv6Addresses(const char *interface) {
  constexpr char kTable[] = "/proc/net/if_inet6";
  const auto table = ReadFile(kTable);
  if (!table) return FAIL(kErrOpen, "Fail to open [%s], errno=[%d/%m]", kTable, errno), std::nullopt;
  std::vector<NET_V6_ADDR_INFO> addresses;
  for (const std::string_view line : Split(std::string_view(*table), "\n")) {
    if (!line.ends_with(interface)) continue;
    const auto fields = Split(line);  // address, interface's number, prefix length, scope, flags, name
    if (fields.size() < 6 || fields[5] != interface || fields[0].size() != 32) continue;
    const auto number = [&](size_t field) { return ParseNumber(fields[field], 16).value_or(0); };
    in6_addr address;
    for (size_t i = 0; i < 16; i++)
      address.s6_addr[i] = static_cast<uint8_t>(ParseNumber(fields[0].substr(i * 2, 2), 16).value_or(0));
    NET_V6_ADDR_INFO info{{}, number(2), number(3), number(4)};
    inet_ntop(AF_INET6, &address, info.address, sizeof info.address);
    addresses.push_back(info);
  }
  return addresses;
}

bool SetIpv6Switch(const char *interface, const char *name, int value) {
  return IsInterfaceName(interface) &&
         WriteInto(Format("/proc/sys/net/ipv6/conf/%s/%s", interface, name), std::to_string(value));
}

void WaitForIpv6(const char *interface, int scope) {
  for (int i = 0; i < 10; i++) {
    const auto addresses = ReadIpv6Addresses(interface);
    if (!addresses || std::none_of(addresses->begin(), addresses->end(), [scope](const NET_V6_ADDR_INFO &each) {
          return each.scope == scope && each.flags & kTentative && !(each.flags & kFailed);
        }))
      return;
    Pause(500 * 1000);
  }
}

int TEBOLnxV6IPGet(const char *interface, NET_V6_ADDR_INFO *addresses, int size) {
  const AsRoot root;
  if (INVALID(!interface || !*interface || !addresses || size < 1)) return -1;
  std::fill_n(addresses, size, NET_V6_ADDR_INFO{});
  const auto all = ReadIpv6Addresses(interface);
  if (!all) return -1;
  std::copy_n(all->begin(), std::min(all->size(), static_cast<size_t>(size)), addresses);
  return static_cast<int>(all->size());
}

int TEBOLnxIPv6ProcAction(const char *interface, int disable) {
  const AsRoot root;
  if (INVALID(!interface || !*interface)) return -1;
  const bool isOff = disable == 1;
  if (!SetIpv6Switch(interface, "disable_ipv6", isOff))
    return FAIL(kErrWrite, "Failed to set ipv6 proc %s%s%s", "/proc/sys/net/ipv6/conf/", interface, "/disable_ipv6");
  if (!isOff) WaitForIpv6(interface, IFA_LINK);
  return 0;
}

int TEBONetIPv6IPAction(int action, const char *interface, const char *ip, int prefixLength, const char *gateway) {
  const AsRoot root;
  if (prefixLength < 0 || prefixLength > 128)
    return FAIL(kErrBadParameter, "Paramter Prefix length %d out of range [0, 128] ", prefixLength);
  if (!ip) return FAIL(kErrBadParameter, "Paramter szV6IPAddr can not be NULL");
  if (!interface) return FAIL(kErrBadParameter, "Paramter szDevice can not be NULL");
  if (action != IPV6_ADD && action != IPV6_DELETE)
    return FAIL(kErrBadParameter, "Paramter TEBOIPV6IPCMD is not a legal parameter");
  if (INVALID(!IsInterfaceName(interface) || TEBONetGetAddrType(gateway ? gateway : ip) != AF_INET6)) return -1;
  if (!gateway)
    return Run({"/sbin/ip", "-6", "addr", action == IPV6_ADD ? "add" : "del",
                prefixLength == 0 ? ip : Format("%s/%d", ip, prefixLength), "dev", interface});
  // Each interface has a metric of its own: the kernel takes a second route only with another one.
  const std::string metric = std::to_string(1024 + if_nametoindex(interface));
  return Run({"/sbin/ip", "-6", "route", action == IPV6_ADD ? "replace" : "del", "default", "via", gateway, "dev",
              interface, "metric", metric});
}

int TEBONetIpv6Enable(const char *interface) { return TEBOLnxIPv6ProcAction(interface, 0); }

int TEBONetIpv6Disable(const char *interface) {
  const AsRoot root;
  if (INVALID(!IsInterfaceName(interface))) return -1;
  if (!TEBONetIpv6IsPersistedLinkLocal(interface))
    return TEBOLnxIPv6ProcAction(interface, 1) < 0 ? FAILED("Failed to set disable_ipv6 to 1.") : 0;
  if (!SetIpv6Switch(interface, "accept_ra", 0)) return FAIL(kErrWrite, "Failed to enable ipv6 accept_ra.");
  if (Run({"/sbin/ip", "-6", "addr", "flush", "dev", interface, "scope", "global"}) == 0) return 0;
  return FAIL(kErrCommand, "Failed to run ip -6 addr flush dev %s scope global.", interface);
}

int TEBONetIpv6IsPersistedLinkLocal(const char *interface) {
  const AsRoot root;
  const std::string list = interface ? KeyValue(kLinkLocal, "interface_list").value_or("") : "";
  const auto names = Split(std::string_view(list), ",");
  return std::find(names.begin(), names.end(), interface ? interface : "") != names.end();
}

int SetPersistedLinkLocal(const std::string &interface, bool persist) {
  const Turn lock(kLinkLocal, 30);  // others may be adding theirs
  if (!lock) return -1;
  const std::string list = KeyValue(kLinkLocal, "interface_list").value_or("");
  std::string now;
  for (const std::string_view name : Split(std::string_view(list), ","))
    if (name != interface) now.append(now.empty() ? "" : ",").append(name);
  if (persist) now.append(now.empty() ? "" : ",").append(interface);
  if (TLIBCFileSetKeyValue(kLinkLocal, "interface_list", now.c_str(), nullptr) > 0) return 0;
  return FAILED("Fail to set key %s, %s", "interface_list", now.c_str());
}

bool HasOwnAddresses(const char *interface) {
  int flags;
  return InterfaceSocket().Flags(interface, &flags) && !(flags & (IFF_LOOPBACK | IFF_SLAVE)) &&
         !TLIBNetBridgeIfIsSlave(interface);
}

int TEBONetIpv6Init() {
  const AsRoot root;
  // The power may have gone in the middle of a change.
  if (!InterfacesLock(0)) LOG(LOG_WARNING, "The interfaces are as somebody is changing them");
  const std::vector<NET_STAT_INFO> stats = AllStats();
  if (stats.empty()) return -1;
  std::vector<std::string> interfaces = {"default"};
  for (const NET_STAT_INFO &each : stats)
    if (HasOwnAddresses(each.name)) interfaces.emplace_back(each.name);
  for (const std::string &interface : interfaces) {
    const std::string mode = KeyValue(InterfaceFile(interface.c_str()).c_str(), "IPV6INIT").value_or("");
    const bool isOff = strcasecmp(mode.c_str(), "off") == 0, isAlone = isOff || strcasecmp(mode.c_str(), "static") == 0;
    // Without a default route from the router that gives the address, the address leads nowhere.
    SetIpv6Switch(interface.c_str(), "accept_ra_defrtr", !isAlone);
    SetIpv6Switch(interface.c_str(), "accept_ra", isAlone ? 0 : 2);
    SetIpv6Switch(interface.c_str(), "optimistic_dad", 1);
    if (isOff && !TEBONetIpv6IsPersistedLinkLocal(interface.c_str()))
      SetIpv6Switch(interface.c_str(), "disable_ipv6", 1);
  }
  return 0;
}

int TEBONetIPv6RemoveDADFailedIP(const char *interface, NET_V6_ADDR_INFO *removed, int size) {
  const AsRoot root;
  if (INVALID(!interface || !*interface)) return -1;
  const auto addresses = ReadIpv6Addresses(interface);
  if (!addresses) return 0;
  int count = 0;
  for (const NET_V6_ADDR_INFO &each : *addresses) {
    if (!(each.flags & kFailed)) continue;
    if (TEBONetIPv6IPAction(IPV6_DELETE, interface, each.address, each.prefixLength, nullptr) != 0)
      return FAIL(kErrCommand, "Fail to remove DAD fail ipv6 address, %s:%s/%d", interface, each.address,
                  each.prefixLength);
    if (removed && count < size) removed[count] = each;
    count++;
  }
  return count;
}
