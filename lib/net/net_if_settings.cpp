// The MTU, the flags and the address of an interface, as the kernel has them now.
#include "common/common.h"

#include <arpa/inet.h>
#include <sys/ioctl.h>
#include <sys/socket.h>

#include "base/pause.h"
#include "net/net_internal.h"

namespace {

std::string MtuKey(const std::string &interface) { return (interface + "_mtu").substr(0, 20); }

// The interface that a VLAN lies on; an empty text for others; nothing on a failure.
std::optional<std::string> BaseOf(const char *interface) {
  NET_VLAN_INFO vlan;
  const int isVlan = TLIBNetVlanGet(interface, &vlan);
  if (isVlan < 0) return std::nullopt;
  return isVlan ? vlan.base : "";
}

bool Tell(unsigned long request, ifreq *settings) {
  const Fd socket(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  return socket && ioctl(socket.Get(), request, settings) == 0;
}

bool SetFlags(const char *interface, int flags, int change) {
  ifreq settings{};
  CopyText(settings.ifr_name, sizeof settings.ifr_name, interface);
  settings.ifr_flags = static_cast<short>(change > 0 ? flags | change : flags & ~-change);
  return Tell(SIOCSIFFLAGS, &settings);
}

bool SetFrames(const char *interface, int length) {
  ifreq settings{};
  CopyText(settings.ifr_name, sizeof settings.ifr_name, interface);
  settings.ifr_mtu = length;
  return Tell(SIOCSIFMTU, &settings);
}

// The kernel shortens the frames of virtual networks with those of their base, but doesn't make them longer again.
void GiveNetworksTheirFrames(const std::string &base) {
  const KeepRecord keep;
  for (const NET_VLAN_INFO &each : NetworksOn({base}).value_or(std::vector<NET_VLAN_INFO>()))
    if (const auto mtu = KeyValue(kSettings, MtuKey(each.name).c_str())) SetFrames(each.name, atoi(mtu->c_str()));
}

}  // namespace

int TEBOConfGetMTUValue(const char *interface, char *mtu, int size) {
  const AsRoot root;
  if (INVALID(!interface || !mtu || size < 1)) return -1;
  const int length = TLIBCFileGetKeyValue(kSettings, MtuKey(interface).c_str(), mtu, size, 0);
  if (length < 0) return FAILED("Failed to get %s_mtu (%X)", interface, TLIBCErrGet());
  if (length == 0) CopyText(mtu, static_cast<size_t>(size), "1500");
  return 0;
}

int TEBOConfSetMTUValue(const char *mtu, const char *interface) {
  const AsRoot root;
  if (INVALID(!mtu || !IsInterfaceName(interface) || !ParseNumber(mtu))) return -1;
  const auto base = BaseOf(interface);
  if (!base) return -1;
  const FileLock lock(LOCK_TEBOINFO | TLIBC_LOCK_EXCLUSIVE, 5);
  if (!lock) return FAILED_BY("Failed to lock teboinfo");
  const int result = base->empty() ? 0 : SetSetting(MtuKey(*base).c_str(), mtu);
  return SetSetting(MtuKey(interface).c_str(), mtu) < 0 ? -1 : result;
}

int TEBONetSetMTUEth(const char *mtu, const char *interface) {
  const AsRoot root;
  if (INVALID(!mtu || !IsInterfaceName(interface))) return -1;
  const auto base = BaseOf(interface);
  if (!base) return -1;
  if (*base == interface) return RECORD(kErrQuery);
  if (!base->empty() && TEBONetSetMTUEth(mtu, base->c_str()) < 0) return -1;
  return SetFrames(interface, atoi(mtu)) ? 0 : RECORD(kErrIoctl);
}

int TEBONetSetMTUValue(const char *mtu, const char *interface) {
  if (INVALID(!mtu || !interface || !ParseNumber(mtu))) return -1;
  constexpr int kLeastOfIpv6 = 1280;  // with less the kernel takes it away, with its addresses
  int ethernet[3] = {}, result = 0;
  if (TEBONetGetEthInfo(ethernet, interface) < 0) result = FAILED("Can not get EthInfo(%X).", TLIBCErrGet());
  const bool isChanged = ethernet[0] == 1000 || ethernet[0] == 10000;  // slower ones have no large frames
  // What is refused isn't kept for the next start.
  if (isChanged && TEBONetSetMTUEth(mtu, interface) < 0)
    return FAILED("Failed to ifconfig MTU Value(0x%04X)", TLIBCErrGet());
  if (TEBOConfSetMTUValue(mtu, interface) < 0) result = FAILED("Failed to ifconfig MTU Value(0x%04X)", TLIBCErrGet());
  Pause(5'000'000);  // some drivers restart the link
  const AsRoot root;
  const std::string below = BaseOf(interface).value_or(""), base = below.empty() ? interface : below;
  if (isChanged) GiveNetworksTheirFrames(base);
  if (ethernet[2] < kLeastOfIpv6 && TEBOGetMTUSetting(interface) >= kLeastOfIpv6) ApplyIpv6ConfigsOn({base});
  return result;
}

void LeadOnceMore(const char *interface) {
  FinishKilledChange();
  UseStoredGateway();
  ApplyIpv6ConfigsOn({interface});
}

int TLIBNetISetIfFlags(const char *interface, int flag) {
  const AsRoot root;
  int flags;
  if (!interface || !InterfaceSocket().Flags(interface, &flags) || !SetFlags(interface, flags, flag)) return 0;
  if (flag <= 0 || !(flag & ~flags & IFF_UP)) return 1;
  LeadOnceMore(interface);
  return 1;
}

int TLIBNetIfUp(const char *interface) { return TLIBNetISetIfFlags(interface, IFF_UP); }
int TLIBNetIfDown(const char *interface) { return TLIBNetISetIfFlags(interface, -IFF_UP); }

int TLIBNetReInitIf(const char *interface) {
  const AsRoot root;
  int flags;
  if (!interface || !InterfaceSocket().Flags(interface, &flags) || !(flags & IFF_UP)) return TLIBNetIfUp(interface);
  const auto restart = [&] { return SetFlags(interface, flags, -IFF_UP) && SetFlags(interface, flags, IFF_UP); };
  if (!KeepRoutes(interface, restart)) return 0;
  FinishKilledChange();
  ApplyIpv6ConfigsOn({interface});
  return 1;
}

int TLIBNetSetIfCfg(const char *interface, const uint32_t *ip, const uint32_t *netmask) {
  const AsRoot root;
  if (!interface || !ip || !netmask) return 0;
  const auto set = [interface](unsigned long request, uint32_t value) {
    ifreq settings{};
    CopyText(settings.ifr_name, sizeof settings.ifr_name, interface);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = value;
    memcpy(&settings.ifr_addr, &address, sizeof address);
    return Tell(request, &settings);
  };
  const auto change = [&] { return (set(SIOCSIFADDR, *ip) || errno == EEXIST) && set(SIOCSIFNETMASK, *netmask); };
  if (!KeepRoutes(interface, change)) return 0;
  FinishKilledChange();
  UseStoredGateway();
  return 1;
}

int TLIBNetSendArp() { return 1; }
int TEBORecoverIPSetting() { return 0; }
