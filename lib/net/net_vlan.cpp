#include "common/common.h"

#include "common/plugin_event.h"

#include <linux/if_vlan.h>
#include <linux/sockios.h>
#include <sys/ioctl.h>
#include <sys/socket.h>

#include "common/lines.h"
#include "net/net_internal.h"

namespace {

// What a virtual network takes over from the interface that it lies on, and gives back.
constexpr std::string_view kIpv4Keys[] = {"BOOTPROTO", "IPADDR", "NETMASK", kAddressFrom},
                           kIpv6Keys[] = {"IPV6INIT",       "IPV6ADDR",
                                          "IPV6PREFIXLENG", "IPV6_DEFAULTGW",
                                          "IPV6DNS",        "ENABLE_DSLITE",
                                          "IS_DSLITE_AUTO", "AFTR_ADDRESS",
                                          "B4_ADDRESS",     "IS_DSLITE_DEFAULT_GATEWAY"};

std::vector<std::string_view> MovedKeys() {
  std::vector<std::string_view> keys(std::begin(kIpv4Keys), std::end(kIpv4Keys));
  keys.insert(keys.end(), std::begin(kIpv6Keys), std::end(kIpv6Keys));
  return keys;
}

// With their quotes, if they have any.
void TakeKeys(std::string_view from, const auto &keys, ConfigKeys *to) {
  for (const std::string_view key : keys)
    for (const std::string_view line : Split(from, "\n"))
      if (KeyIn(line) == key && !ValueIn(line).empty()) to->emplace_back(key, Trim(line.substr(line.find('=') + 1)));
}

// An interface may have got an address of its own since it gave the first one away.
bool HasOwn(std::string_view config, const char *source, const char *address, const char *none) {
  const std::string own = KeyOf(config, source);
  return own.empty() ? !KeyOf(config, address).empty() : strcasecmp(own.c_str(), none) != 0;
}
bool HasOwnIpv4(std::string_view config) {
  return HasOwn(config, "BOOTPROTO", "IPADDR", "none") && KeyOf(config, kAddressFrom).empty();
}

// Whether an interface can have another virtual network: 0 or -1.
int Judge(const char *base, const std::string &name) {
  NET_VLAN_INFO vlan;
  if (TEBONetIFGetInfo(base, nullptr, nullptr) < 0) return RECORD(kErrNoInterface);
  const int isVlan = TLIBNetVlanGet(base, &vlan);
  if (isVlan < 0 || INVALID(isVlan == 1)) return -1;
  return TLIBNetVlanGet(name.c_str(), &vlan) == 1 ? RECORD(kErrPresent) : 0;
}

// The rules of the firewall and the limits of traffic follow the addresses.
int Create(const char *base, int id, const std::string &name, const NET_CARD_INFO &address) {
  const AddressLock lock(base);
  if (!lock || Judge(base, name) < 0) return -1;
  char mtu[16];
  if (TEBOConfGetMTUValue(base, mtu, sizeof mtu) < 0 || TEBOConfSetMTUValue(mtu, name.c_str()) < 0)
    return FAILED_BY("Set mtu config %s mtu=%s Failed.", name.c_str(), base);
  const auto plan = [&]() -> InterfaceConfigs {
    const std::string old = ReadInterfaceConfig(base);
    ConfigKeys own = {{"DEVICE", name}, {"VLAN_ROW_DEVICE", base}, {"VLAN_ID", std::to_string(id)}, {"ONBOOT", "yes"}};
    own.emplace_back("BOOTPROTO", address.isStatic ? "static" : "dhcp");
    if (address.isStatic) own.emplace_back("IPADDR", address.ip), own.emplace_back("NETMASK", address.netmask);
    TakeKeys(old, kIpv6Keys, &own);
    return {{base, WithKeys(old, {{"BOOTPROTO", "none"}, {"IPV6INIT", "off"}}, MovedKeys())},
            {name, WithKeys("", own, {})}};
  };
  NET_VLAN_INFO vlan;
  const auto isThere = [&] { return TLIBNetVlanGet(name.c_str(), &vlan) == 1; };
  const int result = ChangeInterfaces(plan, {{"rules", base, name}}, isThere);
  if (result < 0 && !isThere()) TLIBCINFORemoveKey((name + "_mtu").c_str());
  return result;
}

int Remove(const char *name) {
  const InterfacesLock lock;
  NET_VLAN_INFO vlan, now;
  const auto networks = lock && TLIBNetVlanGet(name, &vlan) == 1 ? NetworksOn({vlan.base}) : std::nullopt;
  if (!networks) return -1;
  const auto plan = [&]() -> InterfaceConfigs {
    const std::string base = ReadInterfaceConfig(vlan.base), own = ReadInterfaceConfig(name);
    std::vector<std::string_view> moved;
    if (!HasOwnIpv4(base)) moved.assign(std::begin(kIpv4Keys), std::end(kIpv4Keys));
    if (!HasOwn(base, "IPV6INIT", "IPV6ADDR", "off"))
      for (const std::string_view key : kIpv6Keys) moved.push_back(key);
    ConfigKeys back;
    TakeKeys(own, moved, &back);
    if (!HasOwnIpv4(base) && networks->size() > 1) back.emplace_back(kAddressFrom, name);
    return {{vlan.base, WithKeys(base, back, moved)}, {name, ""}};
  };
  return ChangeInterfaces(
      plan, {{HasOwnIpv4(ReadInterfaceConfig(vlan.base)) ? kMissingRules : "rules", name, vlan.base}, {"mtu", name}},
      [&] { return TLIBNetVlanGet(name, &now) == 0; });
}

template <class Change>
int TellOfMove(const char *from, const char *to, const Change &change) {
  return ChangeWithPlugins(
      "net", "net/ifname_change",
      [&](TLIBPLUGIN *run, int result) { return TLIBNetIFChgPluginSetArgs(run, &from, 1, &to, 1, result); }, change);
}

}  // namespace

int TLIBNetVlanValidId(int id) { return id >= 1 && id <= 4094 ? 0 : -1; }

int TLIBNetVlanEnum(NET_VLAN_INFO **vlans, int *count) {
  const AsRoot root;
  constexpr char kTable[] = "/proc/net/vlan/config";
  constexpr size_t kHead = 2;
  if (INVALID(!vlans || !count)) return -1;
  *vlans = nullptr;
  *count = 0;
  if (access(kTable, F_OK) != 0) return 0;
  const auto table = ReadFile(kTable);
  if (!table) return FAIL(kErrRead, "Get NULL string from %s", kTable);
  const auto lines = Split(std::string_view(*table), "\n");
  if (lines.size() <= kHead) return 0;
  Heap<NET_VLAN_INFO> found(static_cast<NET_VLAN_INFO *>(calloc(lines.size() - kHead, sizeof(NET_VLAN_INFO))));
  if (!found) return RECORD(kErrNoMemory);
  for (size_t i = kHead; i < lines.size(); i++) {
    const auto fields = Split(lines[i], "|");  // "eth0.10  | 10  | eth0"
    NET_VLAN_INFO &vlan = found.get()[i - kHead];
    const auto id = fields.size() == 3 ? ParseNumber(fields[1]) : std::nullopt;
    if (!id) return FAIL(kErrMalformed, "Get wrong format from %s: %s", kTable, std::string(lines[i]).c_str());
    vlan.id = *id;
    CopyText(vlan.name, sizeof vlan.name, Trim(fields[0]));
    CopyText(vlan.base, sizeof vlan.base, Trim(fields[2]));
  }
  *count = static_cast<int>(lines.size() - kHead);
  *vlans = found.release();
  return 0;
}

std::optional<std::vector<NET_VLAN_INFO>> NetworksOn(const std::vector<std::string> &interfaces) {
  NET_VLAN_INFO *list;
  int count;
  if (TLIBNetVlanEnum(&list, &count) < 0) return std::nullopt;
  const Heap<NET_VLAN_INFO> owner(list);
  const auto has = [&](const char *name) {
    return std::find(interfaces.begin(), interfaces.end(), name) != interfaces.end();
  };
  std::vector<NET_VLAN_INFO> networks;
  std::copy_if(list, list + count, std::back_inserter(networks),
               [&](const NET_VLAN_INFO &each) { return has(each.base) && !has(each.name); });
  return networks;
}

int TLIBNetVlanGet(const char *interface, NET_VLAN_INFO *vlan) {
  const AsRoot root;
  if (INVALID(!interface || !*interface || !vlan)) return -1;
  *vlan = {};
  CopyText(vlan->name, sizeof vlan->name, interface);
  const Fd socket(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  if (!socket) return RECORD(kErrSocket);
  const auto ask = [&](int command, vlan_ioctl_args *answer) {
    *answer = {};
    answer->cmd = command;
    CopyText(answer->device1, sizeof answer->device1, interface);
    return ioctl(socket.Get(), SIOCGIFVLAN, answer) == 0;
  };
  vlan_ioctl_args answer;
  if (!ask(GET_VLAN_REALDEV_NAME_CMD, &answer)) return 0;
  CopyText(vlan->base, sizeof vlan->base, answer.u.device2);
  if (!ask(GET_VLAN_VID_CMD, &answer)) return 0;
  vlan->id = answer.u.VID;
  return 1;
}

int TLIBNetVlanGetByRowDev(const char *base, int id, NET_VLAN_INFO *vlan) {
  if (INVALID(!base || !*base || !vlan || TLIBNetVlanValidId(id) < 0)) return -1;
  return TLIBNetVlanGet(Format("%s.%d", base, id).c_str(), vlan);
}

int TLIBNetVlanCreate(const char *base, int id, const NET_CARD_INFO *address) {
  const AsRoot root;
  if (INVALID(!IsInterfaceName(base) || TLIBNetVlanValidId(id) < 0 || !address || !IsText(address->ip) ||
              !IsText(address->netmask)) ||
      INVALID(address->isStatic && !BlTLIBIsValidIpMask(address->ip, address->netmask)))
    return -1;
  const std::string name = Format("%s.%d", base, id);
  if (INVALID(!IsInterfaceName(name))) return -1;
  {
    const AddressLock lock(base);
    if (!lock || Judge(base, name) < 0) return -1;
  }
  return TellOfMove(base, name.c_str(), [&] { return Create(base, id, name, *address); });
}

int TLIBNetVlanRemove(const char *name) {
  const AsRoot root;
  NET_VLAN_INFO vlan;
  if (INVALID(!IsInterfaceName(name))) return -1;
  {
    const InterfacesLock lock;
    if (!lock || TLIBNetVlanGet(name, &vlan) != 1) return -1;
  }
  return TellOfMove(name, vlan.base, [&] { return Remove(name); });
}
