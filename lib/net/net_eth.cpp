// Single properties of interfaces.
#include "common/common.h"

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <linux/ethtool.h>
#include <linux/sockios.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <tebosdk/plugin.h>

#include "net/net_internal.h"

int TEBOGetMTUSetting(const char *interface) {
  const AsRoot root;
  if (INVALID(!interface)) return -1;
  if (strlen(interface) >= IFNAMSIZ) return FAILED("interface name is too long");
  ifreq answer;
  return InterfaceSocket().Ask(SIOCGIFMTU, interface, &answer) ? answer.ifr_mtu : 0;
}

int TEBONetGetEthInfo(int info[3], const char *interface) {
  const AsRoot root;
  if (INVALID(!info || !interface || strlen(interface) >= IFNAMSIZ)) return -1;
  info[0] = info[1] = info[2] = -1;
  const Fd asking(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  ethtool_cmd command = {};
  command.cmd = ETHTOOL_GSET;
  ifreq request = {};
  CopyText(request.ifr_name, sizeof request.ifr_name, interface);
  request.ifr_data = reinterpret_cast<char *>(&command);
  if (ioctl(asking.Get(), SIOCETHTOOL, &request) == 0) {
    const int speed = static_cast<int>(ethtool_cmd_speed(&command));
    info[0] = speed == 10 || speed == 100 || speed == 1000 || speed == 10000 ? speed : -1;
    info[1] = command.duplex <= 1 ? command.duplex : -1;
  } else if (errno != EOPNOTSUPP) {
    return -1;
  }
  const int mtu = TEBOGetMTUSetting(interface);
  info[2] = mtu > 0 ? mtu : -1;
  return mtu > 0 ? 0 : -1;
}

int TEBONetIP2If(const char *ip, char *interface, int size) {
  if (!ip || !interface || size < 1) return FAIL(kErrBadParameter, "Bad parameter"), 0;
  ifaddrs *list = nullptr;
  if (getifaddrs(&list) != 0) return 0;
  const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> owner(list, freeifaddrs);
  for (const ifaddrs *each = list; each; each = each->ifa_next) {
    if (!each->ifa_addr || each->ifa_addr->sa_family != AF_INET) continue;
    char text[INET_ADDRSTRLEN];
    inet_ntop(AF_INET, &reinterpret_cast<const sockaddr_in *>(each->ifa_addr)->sin_addr, text, sizeof text);
    if (strcmp(text, ip) == 0) return CopyText(interface, static_cast<size_t>(size), each->ifa_name), 1;
  }
  return 0;
}

int TEBONetRenameEth(const char *oldName, const char *newName) {
  const AsRoot root;
  if (INVALID(!oldName || !newName)) return -1;
  if (!IsInterfaceName(oldName) || !IsInterfaceName(newName)) return FAILED("interface name is too long");
  NET_STAT_INFO stat;
  if (TLIBNetStatGetSingle(newName, &stat) == 0) return FAILED("%s is already exist, can't rename to it", newName);
  if (TEBONetIsIFUp(oldName)) return FAILED("%s is up, please down it before rename", oldName);
  const Fd asking(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  ifreq request = {};
  CopyText(request.ifr_name, sizeof request.ifr_name, oldName);
  CopyText(request.ifr_newname, sizeof request.ifr_newname, newName);
  if (ioctl(asking.Get(), SIOCSIFNAME, &request) == 0) return 0;
  return FAIL(kErrIoctl, "can't change %s to %s: %m", oldName, newName);
}

int TLIBNetIFChgPluginSetArgs(PTLIBPLUGIN plugin, const char **origins, int originCount, const char **names, int count,
                              int result) {
  if (INVALID(!plugin || !origins || !names)) return -1;
  return TLIBPluginSetArgByArray(plugin, "ORIGIN_IFNAME", origins, originCount) < 0 ||
                 TLIBPluginSetArgByArray(plugin, "IFNAME", names, count) < 0 ||
                 TLIBPluginSetArgByInt(plugin, "RESULT", result) < 0
             ? -1
             : 0;
}
