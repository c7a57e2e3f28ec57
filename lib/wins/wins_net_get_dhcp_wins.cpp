#include "common/common.h"

#include <tebosdk/net.h>

#include "wins/wins_internal.h"

int TEBONetGetDhcpWins(char *servers, int size) {
  const AsRoot root;
  if (INVALID(!servers || size <= 0)) return -1;
  std::vector<NET_INTERFACE_INFO> interfaces(NET_INTERFACES_MAX);
  const int count = TLIBNetGetInterfaceInfo(interfaces.data(), NET_INTERFACES_MAX, NET_KIND_BONDS);
  if (count < 1) return -1;
  for (int i = 0; i < count; i++) {
    const auto &[name, mac, ip, link, flags, netmask] = interfaces[static_cast<size_t>(i)];
    if (link != 2) continue;
    const auto protocol = KeyValue(Format("/etc/sysconfig/network-scripts/ifcfg-%s", name).c_str(), "BOOTPROTO");
    if (!protocol || *protocol == "static") continue;
    const auto offered = KeyValue(Format("/etc/dhcpc/dhcpcd-%s.info", name).c_str(), "WINSSERVERS");
    if (offered) return CopyText(servers, static_cast<size_t>(size), *offered) ? 1 : RECORD(kErrNoSpace);
  }
  return 0;
}
