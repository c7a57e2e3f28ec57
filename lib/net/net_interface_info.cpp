#include "common/common.h"

#include <arpa/inet.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <tebosdk/ha.h>

#include "net/net_internal.h"

namespace {

// Flags that leave an interface out, by the kind that is asked for.
int LeftOut(int kind) {
  switch (kind) {
    case NET_KIND_MEMBERS:
      return IFF_LOOPBACK | IFF_POINTOPOINT | IFF_MASTER;
    case NET_KIND_BONDS:
      return IFF_LOOPBACK | IFF_POINTOPOINT | IFF_SLAVE;
    case NET_KIND_LINKS:
      return IFF_LOOPBACK | IFF_SLAVE;
    case NET_KIND_ALL:
      return IFF_LOOPBACK;
    default:
      return IFF_LOOPBACK | IFF_POINTOPOINT;
  }
}

// Interfaces that others of the system's programs own.
bool IsForeign(std::string_view name) {
  for (const char *part : {"gbr", "wifi", "gwlan", "vbr", "tap_"})
    if (name.find(part) != std::string_view::npos) return true;
  return false;
}

int List(NET_INTERFACE_INFO *interfaces, int count, int flags, int leftOut, bool withForeign) {
  if (INVALID(count < 0)) return -1;
  const bool ha = TEBOHAIsRunning();
  if (ha && !(flags & NET_KIND_HEARTBEAT)) LOG(LOG_ERR, "Failed to get heartbeat interface.");
  const std::vector<NET_STAT_INFO> stats = AllStats();
  const InterfaceSocket socket;
  if (stats.empty() || !socket) return -1;
  int found = 0;
  for (size_t i = 0; i < stats.size() && found < count; i++) {
    const char *name = stats[i].name;
    int state;
    if ((!withForeign && IsForeign(name)) || !socket.Flags(name, &state) || !(state & IFF_UP) || state & leftOut ||
        TLIBNetBridgeIfIsSlave(name) || (ha && flags & NET_KIND_HA_ADDRESS))
      continue;
    if (interfaces) socket.Describe(name, state, &interfaces[found]);
    found++;
  }
  if (ha && flags & NET_KIND_HA_ADDRESS && found == 0 && TEBOHAIsActive())
    LOG(LOG_ERR, "HA is running but HA IP not ready (%d)", flags);
  return found;
}

int AskAddress(unsigned long request, const char *interface, char *text, int size, Place caller = Here()) {
  if (!interface || !*interface || !text || size < 1)
    return TLIBCErrSetEx(kErrBadParameter, caller.file, caller.line), -1;
  char address[INET_ADDRSTRLEN] = "0.0.0.0";
  const bool known = InterfaceSocket().Address(request, interface, address, sizeof address);
  if (!known) LogLine(LOG_INFO, caller.file, caller.line, "get address failed");
  CopyText(text, static_cast<size_t>(size), address);
  return known;
}

}  // namespace

InterfaceSocket::InterfaceSocket() : socket_(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0)) {
  if (!socket_) RECORD(kErrSocket);
}

bool InterfaceSocket::Ask(unsigned long request, const char *interface, ifreq *answer) const {
  *answer = {};
  CopyText(answer->ifr_name, sizeof answer->ifr_name, interface);
  return socket_ && ioctl(socket_.Get(), request, answer) == 0;
}

bool InterfaceSocket::Flags(const char *interface, int *flags) const {
  ifreq answer;
  if (!Ask(SIOCGIFFLAGS, interface, &answer)) return false;
  *flags = answer.ifr_flags;
  return true;
}

bool InterfaceSocket::Address(unsigned long request, const char *interface, char *text, size_t size) const {
  ifreq answer;
  if (!Ask(request, interface, &answer)) return false;
  sockaddr_in address;  // the netmask has its place, too
  memcpy(&address, &answer.ifr_addr, sizeof address);
  char dotted[INET_ADDRSTRLEN];
  return inet_ntop(AF_INET, &address.sin_addr, dotted, sizeof dotted) && CopyText(text, size, dotted);
}

void InterfaceSocket::Describe(const char *interface, int flags, NET_INTERFACE_INFO *info) const {
  CopyText(info->name, sizeof info->name, interface);
  info->flags = flags;
  info->link = flags & IFF_RUNNING ? 2 : 0;
  ifreq answer;
  if (Ask(SIOCGIFHWADDR, interface, &answer)) memcpy(info->mac, answer.ifr_hwaddr.sa_data, sizeof info->mac);
  Address(SIOCGIFADDR, interface, info->ip, sizeof info->ip);
  Address(SIOCGIFNETMASK, interface, info->netmask, sizeof info->netmask);
}

int TLIBNetGetInterfaceInfo(NET_INTERFACE_INFO *interfaces, int count, int kind) {
  const AsRoot root;
  const int base = kind & ~(NET_KIND_HEARTBEAT | NET_KIND_HA_ADDRESS);
  if (INVALID(base == 0)) return -1;
  return List(interfaces, count, kind, LeftOut(base), false);
}

int TLIBNetInterfaceEnum(NET_INTERFACE_INFO *interfaces, int count, int flags) {
  const AsRoot root;
  if (interfaces && count > 0) std::fill_n(interfaces, count, NET_INTERFACE_INFO{});
  return List(interfaces, count, flags & NET_KIND_HA_ADDRESS, LeftOut(NET_KIND_LINKS), true);
}

int TEBONetEnumCard(int kind) { return TLIBNetGetInterfaceInfo(nullptr, NET_INTERFACES_MAX, kind); }

int TEBONetIsDevTypeMatch(const char *interface, int kind) {
  if (INVALID(!interface)) return 0;
  std::vector<NET_INTERFACE_INFO> interfaces(NET_INTERFACES_MAX);
  const int count = TLIBNetGetInterfaceInfo(interfaces.data(), NET_INTERFACES_MAX, kind);
  if (count < 0)
    return FAILED("Failed to TLIBNetGetInterfaceInfo(0x%X)=[%d], teboerr=[0x%04X]", kind, count, TLIBCErrGet()), 0;
  for (int i = 0; i < count; i++)
    if (strcmp(interfaces[i].name, interface) == 0) return 1;
  return RECORD(kErrNoInterface), 0;
}

int TEBONetIFGetInfo(const char *interface, NET_INTERFACE_INFO *info, NET_CARD_INFO *card) {
  const AsRoot root;
  if (INVALID(!interface) || INVALID(strlen(interface) >= IFNAMSIZ)) return -1;
  const InterfaceSocket socket;
  int flags;
  if (!socket) return -1;
  if (!socket.Flags(interface, &flags)) return RECORD(kErrIoctl);
  NET_INTERFACE_INFO record = {};
  if (info || card) socket.Describe(interface, flags, &record);
  if (info) *info = record;
  if (card) {
    *card = {};
    CopyText(card->name, sizeof card->name, record.name);
    memcpy(card->mac, record.mac, sizeof card->mac);
    card->linkUp = record.link == 2;
    if ((flags & (IFF_UP | IFF_SLAVE)) == IFF_UP && TEBONetIFGetIPConfig(interface, card) < 0) return -1;
  }
  return flags & IFF_UP ? 1 : 0;
}

int TEBONetIFGetInfoEx(const char *interface, NET_INTERFACE_INFO *info, NET_CARD_INFO *card) {
  return TEBOHAIsRunning() ? -1 : TEBONetIFGetInfo(interface, info, card);
}

int TEBONetGetCard1(int index, const char *ip, NET_CARD_INFO *card) {
  if (INVALID(!card || (!ip && (index < 0 || index >= NET_INTERFACES_MAX)))) return -1;
  const FileLock lock(LOCK_NETWORK | TLIBC_LOCK_SHARED, 5);
  if (!lock) return RECORD(kErrLock);
  std::vector<NET_INTERFACE_INFO> interfaces(NET_INTERFACES_MAX);
  const int count = TLIBNetGetInterfaceInfo(interfaces.data(), NET_INTERFACES_MAX, NET_KIND_BONDS);
  if (count < 1) return FAILED("%s", count < 0 ? "Get interface info fail." : "No interface."), count;
  for (int i = 0; i < count; i++) {
    const NET_INTERFACE_INFO &info = interfaces[i];
    if (ip ? strcmp(info.ip, ip) != 0 : i != index) continue;
    *card = {};
    CopyText(card->name, sizeof card->name, info.name);
    memcpy(card->mac, info.mac, sizeof card->mac);
    card->linkUp = info.link == 2;
    return TEBONetIFGetIPConfig(info.name, card) < 0 ? -1 : 1;
  }
  return 0;
}

int TEBONetGetCard1Ex(int index, const char *ip, NET_CARD_INFO *card) {
  return TEBOHAIsRunning() ? -1 : TEBONetGetCard1(index, ip, card);
}

int TEBOILnxGetIP(const char *interface, char *ip, int size) {
  const AsRoot root;
  return AskAddress(SIOCGIFADDR, interface, ip, size);
}

int TEBOILnxGetMask(const char *interface, char *netmask, int size) {
  const AsRoot root;
  return AskAddress(SIOCGIFNETMASK, interface, netmask, size);
}

int TLIBNetGetIfCfg(const char *interface, uint32_t *ip, uint32_t *netmask) {
  const AsRoot root;
  if (!interface || !ip || !netmask) return 0;
  const InterfaceSocket socket;
  char text[INET_ADDRSTRLEN];
  return socket.Address(SIOCGIFADDR, interface, text, sizeof text) && inet_pton(AF_INET, text, ip) == 1 &&
         socket.Address(SIOCGIFNETMASK, interface, text, sizeof text) && inet_pton(AF_INET, text, netmask) == 1;
}
