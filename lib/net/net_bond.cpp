// Bonds: several ports that act as one interface. The kernel's driver tells what there is; configurations say what is to be,
// and the network script restarts what a change touches.
#include "common/common.h"

#include "common/plugin_event.h"

#include "common/lines.h"
#include "net/net_internal.h"

const NET_BOND_MODE grgBondDesc[5] = {
    {nullptr, nullptr, nullptr},
    {"4", "802.3ad", "\"mode=4 use_carrier=0 miimon=100 updelay=100 lacp_rate=fast\""},
    {"6", "balance-alb", "\"mode=balance-alb use_carrier=0 miimon=100 updelay=100\""},
    {"1", "active-backup", "\"mode=active-backup use_carrier=0 miimon=100 updelay=100\""},
    {"0", "balance-rr", "\"mode=0 use_carrier=0 miimon=100 updelay=100\""},
};

namespace {

using Names = std::vector<std::string>;

std::string DriverFile(const char *bond, const char *name) {
  return Format("/sys/class/net/%s/bonding/%s", bond, name);
}

Names Ports(const NET_LINK_AGGR_INFO &info) {
  Names ports;
  for (int i = 0; i < std::min(info.count, int{NET_INTERFACES_MAX}); i++)
    if (*info.slaves[i]) ports.emplace_back(info.slaves[i], strnlen(info.slaves[i], sizeof info.slaves[i]));
  return ports;
}

// An interface with an address of its own, or one from the network.
std::string BootProtocol(std::string_view config) {
  const std::string now = KeyOf(config, "BOOTPROTO");
  return strcasecmp(now.c_str(), "static") == 0 ? "static" : "dhcp";
}

// A bond that was there already may have given its address to a virtual network.
std::string BondConfig(std::string_view old, const char *bond, int mode, bool isNew) {
  return WithKeys(old,
                  {{"DEVICE", bond},
                   {"ONBOOT", "yes"},
                   {"USERCTL", "no"},
                   {"BOOTPROTO", !isNew && KeyOf(old, "BOOTPROTO") == "none" ? "none" : BootProtocol(old)},
                   {"BONDING_OPTS", grgBondDesc[mode].options}},
                  {"MASTER", "SLAVE"});
}
std::string JoinedConfig(std::string_view old, const std::string &port, const char *bond) {
  return WithKeys(old, {{"DEVICE", port}, {"BOOTPROTO", "none"}, {"USERCTL", "no"}, {"MASTER", bond}, {"SLAVE", "yes"}},
                  {"IPADDR", "NETMASK", "NETWORK", "BROADCAST"});
}
std::string FreedConfig(std::string_view old, const std::string &port) {
  return WithKeys(old, {{"DEVICE", port}, {"BOOTPROTO", BootProtocol(old)}},
                  {"USERCTL", "BONDING_OPTS", "MASTER", "SLAVE"});
}

// What the configurations are to be. A new bond has the address of its first port; the first port of one that goes has it
// back.
InterfaceConfigs Plan(const NET_LINK_AGGR_INFO &now, const NET_LINK_AGGR_INFO &wanted) {
  const Names old = Ports(now), ports = wanted.mode == BOND_NONE ? Names() : Ports(wanted);
  const std::string bond = wanted.name;
  InterfaceConfigs configs;
  const bool isNew = now.mode == BOND_NONE;
  const std::string address = ReadInterfaceConfig(isNew ? ports.front() : bond);
  configs.emplace_back(bond, ports.empty() ? "" : BondConfig(address, wanted.name, wanted.mode, isNew));
  for (const std::string &port : ports)
    configs.emplace_back(port, JoinedConfig(ReadInterfaceConfig(port), port, wanted.name));
  for (const std::string &port : old)
    if (std::find(ports.begin(), ports.end(), port) == ports.end())
      configs.emplace_back(
          port, FreedConfig(ports.empty() && port == old.front() ? address : ReadInterfaceConfig(port), port));
  return configs;
}

bool IsSame(const NET_LINK_AGGR_INFO &a, const NET_LINK_AGGR_INFO &b) {
  return a.mode == b.mode && Ports(a) == Ports(b);
}

bool IsInForce(const NET_LINK_AGGR_INFO &wanted) {
  NET_LINK_AGGR_INFO now;
  if (TEBONetLinkAggrGet(wanted.name, &now) < 0) return false;
  return wanted.mode == BOND_NONE ? now.mode == BOND_NONE : IsSame(now, wanted);
}

// Whether nothing lies on a bond that is to go: 0 or -1.
int JudgeRemoval(const std::string &bond) {
  const auto networks = NetworksOn({bond});
  if (!networks || networks->empty()) return networks ? 0 : -1;
  return FAIL(kErrPresent, "The virtual network %s lies on %s", networks->front().name, bond.c_str());
}

// The bond that an interface is a port of, or "".
std::string BondOf(const std::string &port) {
  char master[PATH_MAX] = "";
  const ssize_t length = readlink(Format("/sys/class/net/%s/master", port.c_str()).c_str(), master, sizeof master - 1);
  return length > 0 && access(DriverFile(BaseName(master), "slaves").c_str(), F_OK) == 0 ? BaseName(master) : "";
}

// Whether a port is free for a bond, or its own already: 0 or -1.
int JudgePort(const std::string &port, const std::string &bond, Place caller = Here()) {
  const std::string now = BondOf(port);
  return now.empty() || now == bond ? 0 : FAIL_AT(caller, kErrPresent, "%s is a port of %s", port.c_str(), now.c_str());
}

int Judge(const NET_LINK_AGGR_INFO &wanted) {
  if (wanted.mode == BOND_NONE) return JudgeRemoval(wanted.name);
  const Names ports = Ports(wanted);
  return std::all_of(ports.begin(), ports.end(), [&](const auto &port) { return JudgePort(port, wanted.name) == 0; })
             ? 0
             : -1;
}

// Others may have changed it until the lock is ours.
int Change(const NET_LINK_AGGR_INFO &wanted) {
  const InterfacesLock lock;
  NET_LINK_AGGR_INFO now;
  if (!lock || TEBONetLinkAggrGet(wanted.name, &now) < 0) return -1;
  if (wanted.mode == BOND_NONE ? now.mode == BOND_NONE : IsSame(now, wanted)) return 0;
  if (Judge(wanted) < 0) return -1;
  return ChangeInterfaces([&] { return Plan(now, wanted); }, {}, [&] { return IsInForce(wanted); });
}

bool IsValid(const NET_LINK_AGGR_INFO &info) {
  if (!IsText(info.name) || !IsInterfaceName(info.name) || info.mode < BOND_NONE || info.mode > BOND_BALANCE_RR)
    return false;
  if (info.mode == BOND_NONE) return true;
  Names ports = Ports(info);
  if (info.count < 2 || static_cast<size_t>(info.count) != ports.size()) return false;
  std::sort(ports.begin(), ports.end());
  return std::adjacent_find(ports.begin(), ports.end()) == ports.end() &&
         std::all_of(ports.begin(), ports.end(), [&info](const std::string &port) {
           return IsInterfaceName(port.c_str()) && port != info.name && if_nametoindex(port.c_str());
         });
}

int TellNames(TLIBPLUGIN *run, const Names &origins, const Names &names, int result) {
  std::vector<const char *> from, to;
  for (const std::string &name : origins) from.push_back(name.c_str());
  for (const std::string &name : names) to.push_back(name.c_str());
  return TLIBNetIFChgPluginSetArgs(run, from.data(), static_cast<int>(from.size()), to.data(),
                                   static_cast<int>(to.size()), result);
}

}  // namespace

AddressLock::AddressLock(const char *interface, Place caller)
    : bond_(BondOf(interface)), lock_(60, caller), isReady_(lock_ && JudgePort(interface, bond_, caller) == 0) {}

int TEBONetLinkAggrPhyGet(const char *bond, PTLIBSZLIST *ports) {
  const AsRoot root;
  if (INVALID(!IsInterfaceName(bond) || !ports)) return -1;
  const std::string path = DriverFile(bond, "slaves");
  if (access(path.c_str(), F_OK) != 0) return RECORD(kErrOpen);
  const auto line = ReadFirstLine(path);  // an empty one when it has none
  return TLIBCStrTok(line.value_or("").c_str(), " \t\n", ports);
}

int TEBONetLinkAggrEnum(PTLIBSZLIST *bonds) {
  const AsRoot root;
  constexpr char kMasters[] = "/sys/class/net/bonding_masters";
  if (INVALID(!bonds)) return -1;
  if (access(kMasters, F_OK) != 0) return 0;
  const std::string line = ReadFirstLine(kMasters).value_or("");
  const auto names = Split(std::string_view(line));
  for (const std::string_view name : names) {
    StringList ports;
    const std::string bond(name);
    if (TEBONetLinkAggrPhyGet(bond.c_str(), &ports.get) > 0 && TLIBCSzListPush(bonds, bond.c_str()) < 0)
      return RECORD(kErrNoMemory);
  }
  return static_cast<int>(names.size());
}

int TEBONetLinkAggrOptSlsaveAdd(NET_LINK_AGGR_INFO *info, const char *port) {
  if (INVALID(!info || !IsInterfaceName(port))) return -1;
  if (info->count >= NET_INTERFACES_MAX) return RECORD(kErrListFull);
  Names ports = Ports(*info);
  const auto place = std::lower_bound(ports.begin(), ports.end(), port);
  if (place != ports.end() && *place == port) return RECORD(kErrPresent);
  ports.insert(place, port);
  info->count = static_cast<int>(ports.size());
  for (int i = 0; i < info->count; i++) CopyText(info->slaves[i], sizeof info->slaves[i], ports[i]);
  return 0;
}

int TEBONetLinkAggrGet(const char *bond, NET_LINK_AGGR_INFO *info) {
  const AsRoot root;
  if (INVALID(!IsInterfaceName(bond) || !info)) return -1;
  *info = {};
  CopyText(info->name, sizeof info->name, bond);
  StringList ports;
  {
    const KeepRecord keep;  // no bond is no failure
    if (TEBONetLinkAggrPhyGet(bond, &ports.get) < 1) return 0;
  }
  for (const char *port : ports)
    if (TEBONetLinkAggrOptSlsaveAdd(info, port) < 0) return -1;
  const auto line = ReadFirstLine(DriverFile(bond, "mode"));
  if (!line) return RECORD(kErrRead);
  for (int mode = BOND_802_3AD; mode <= BOND_BALANCE_RR; mode++)
    if (line->starts_with(Format("%s %s", grgBondDesc[mode].name, grgBondDesc[mode].number))) info->mode = mode;
  if (info->mode == BOND_NONE) return LOG(LOG_ERR, "Non-supported bonding mode [%s]", line->c_str()), 0;
  if (info->mode != BOND_802_3AD) return 0;
  constexpr std::string_view kPartner = "\tPartner Mac Address: ";
  const auto status = ReadFile(Format("/proc/net/bonding/%s", bond));
  info->noPartner = 1;
  if (!status) return RECORD(kErrNoInterface), 0;
  for (const std::string_view each : Split(std::string_view(*status), "\n")) {
    if (!each.starts_with(kPartner)) continue;
    const std::string_view partner = Trim(each.substr(kPartner.size()));
    info->noPartner = partner.empty() || partner == "00:00:00:00:00:00";
    break;
  }
  return 0;
}

int TEBONetLinkAggrSet(NET_LINK_AGGR_INFO *wanted) {
  const AsRoot root;
  if (INVALID(!wanted || !IsValid(*wanted))) return -1;
  const bool isRemoved = wanted->mode == BOND_NONE;
  NET_LINK_AGGR_INFO now;
  {
    const InterfacesLock lock;
    if (!lock || TEBONetLinkAggrGet(wanted->name, &now) < 0) return -1;
    if (isRemoved && now.mode == BOND_NONE) return 0;
    if (Judge(*wanted) < 0) return -1;
  }
  if (isRemoved) {
    wanted->count = now.count;
    memcpy(wanted->slaves, now.slaves, sizeof now.slaves);
  } else {
    Names ports = Ports(*wanted);  // as the record keeps them: the first one's address is the bond's
    std::sort(ports.begin(), ports.end());
    for (int i = 0; i < wanted->count; i++) CopyText(wanted->slaves[i], sizeof wanted->slaves[i], ports[i]);
    if (now.mode != BOND_NONE) return Change(*wanted);  // its name stays
  }
  const Names ports = Ports(*wanted), bond = {wanted->name};
  return ChangeWithPlugins(
      "net", "net/ifname_change",
      [&](TLIBPLUGIN *run, int result) {
        return TellNames(run, isRemoved ? bond : ports, isRemoved ? ports : bond, result);
      },
      [&] { return Change(*wanted); });
}

int TEBONetLinkAggrConfSetSlave(const char *port, int join, const char *bond) {
  const AsRoot root;
  if (INVALID(!IsInterfaceName(port) || (join && !IsInterfaceName(bond)))) return -1;
  const InterfacesLock change;
  if (!change || (join && JudgePort(port, bond) < 0)) return -1;
  return ReplaceInterfaceConfigs([&]() -> InterfaceConfigs {
    const std::string old = ReadInterfaceConfig(port);
    return {{port, join ? JoinedConfig(old, port, bond) : FreedConfig(old, port)}};
  });
}

int TEBONetLinkAggrConfDel(const NET_LINK_AGGR_INFO *info) {
  const AsRoot root;
  if (INVALID(!info || !IsText(info->name) || !IsInterfaceName(info->name))) return -1;
  const Names ports = Ports(*info);
  const auto isName = [](const std::string &port) { return IsInterfaceName(port.c_str()); };
  if (INVALID(ports.empty() || !std::all_of(ports.begin(), ports.end(), isName))) return -1;
  NET_LINK_AGGR_INFO gone{};
  CopyText(gone.name, sizeof gone.name, info->name);
  NET_LINK_AGGR_INFO now = *info;
  if (now.mode == BOND_NONE) now.mode = BOND_BALANCE_RR;  // it had some mode: its address is the bond's
  const InterfacesLock change;
  return change && JudgeRemoval(gone.name) == 0 ? ReplaceInterfaceConfigs([&] { return Plan(now, gone); }) : -1;
}

void TEBONetLinkAggrConfUpdateBootProto(const char *path, PTLIBSZHASH *keys) {
  const AsRoot root;
  if (INVALID(!path || !keys)) return;
  const std::string now = KeyOf(ReadFile(path).value_or(""), "BOOTPROTO");
  if (strcasecmp(now.c_str(), "static") != 0 && strcasecmp(now.c_str(), "dhcp") != 0)
    TLIBCSzHashSetValue(keys, "BOOTPROTO", "dhcp");
}
