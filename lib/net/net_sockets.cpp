// The kernel's sockets: the ports that are open on this machine, and who is connected to them.
#include "common/common.h"

#include "common/kernel/sockets.h"
#include "net/net_internal.h"

namespace {

// Each once, whatever its socket does: also one that a connection leaves from is taken.
std::vector<int> PortsInUse(int first, int last, int protocol) {
  std::vector<int> ports;
  const bool isTcp = protocol == NET_PROTOCOL_TCP;
  for (const char *path : {isTcp ? "/proc/net/tcp" : "/proc/net/udp", isTcp ? "/proc/net/tcp6" : "/proc/net/udp6"})
    ForEachSocket(path, [&](const SocketEntry &socket) {
      if (first <= socket.port && socket.port <= last &&
          std::find(ports.begin(), ports.end(), socket.port) == ports.end())
        ports.push_back(socket.port);
    });
  return ports;
}

}  // namespace

int TEBONetIsPortRangeUsed(int first, int last, int protocol) {
  const AsRoot root;
  return !PortsInUse(first, last, protocol).empty();
}

int TEBONetGetPortUsedInRange(int *ports, int *count, int first, int last, int protocol) {
  const AsRoot root;
  if (INVALID(!ports || !count || *count < 0)) return -1;
  const std::vector<int> used = PortsInUse(first, last, protocol);
  *count = static_cast<int>(std::min(used.size(), static_cast<size_t>(*count)));
  std::copy_n(used.begin(), *count, ports);
  return 0;
}

int TEBONetGetTCPConByPort(PTLIBSZLIST *peers, int port, int ipv4, int ipv6) {
  const AsRoot root;
  if (INVALID(!peers || !*peers)) return -1;
  for (const auto &[isWanted, path] : {std::pair(ipv4, "/proc/net/tcp"), std::pair(ipv6, "/proc/net/tcp6")}) {
    const auto add = [&](const SocketEntry &socket) {
      if (socket.state == kEstablished && (port == 0 || socket.port == port))
        TLIBCSzListPush(peers, SocketAddress(socket.peer).c_str());
    };
    if (isWanted && !ForEachSocket(path, add)) return FAILED("NetGetTCPConByPort from %s failed", path);
  }
  return 0;
}
