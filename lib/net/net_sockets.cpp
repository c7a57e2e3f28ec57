// The kernel's sockets: the ports that are open on this machine, and who is connected to them.
#include "common/common.h"

#include <arpa/inet.h>

#include "net/net_internal.h"

namespace {

constexpr std::string_view kListening = "0A", kEstablished = "01";

// Calls use(port, remote address, state) for each line of a table; false when it can't be read.
template <class Use>
bool ForEachSocket(const char *path, const Use &use, Place caller = Here()) {
  const auto table = ReadFile(path);
  if (!table) return FAIL_AT(caller, kErrOpen, "Fail to open [%s], errno=[%d/%m]", path, errno), false;
  for (const std::string_view line : Split(std::string_view(*table), "\n")) {
    const auto fields = Split(line);  // "0: 0100007F:0016 00000000:0000 0A ..."; the head has no such port
    const auto port = fields.size() < 4 ? std::nullopt : ParseNumber(fields[1].substr(fields[1].find(':') + 1), 16);
    if (port) use(*port, fields[2].substr(0, fields[2].find(':')), fields[3]);
  }
  return true;
}

// Each once. Those of connections that started here are no ports that somebody offers.
std::vector<int> PortsInUse(int first, int last, int protocol) {
  std::vector<int> ports;
  const bool isTcp = protocol == NET_PROTOCOL_TCP;
  for (const char *path : {isTcp ? "/proc/net/tcp" : "/proc/net/udp", isTcp ? "/proc/net/tcp6" : "/proc/net/udp6"})
    ForEachSocket(path, [&](int port, std::string_view, std::string_view state) {
      if (first <= port && port <= last && (!isTcp || state == kListening) &&
          std::find(ports.begin(), ports.end(), port) == ports.end())
        ports.push_back(port);
    });
  return ports;
}

// An address as the tables have it: words of four bytes, each a number of this machine.
std::string PeerText(std::string_view digits) {
  uint32_t words[4] = {};
  const size_t count = digits.size() / 8;
  for (size_t i = 0; i < std::min<size_t>(count, 4); i++)
    words[i] = ParseNumber<uint32_t>(digits.substr(i * 8, 8), 16).value_or(0);
  char text[INET6_ADDRSTRLEN] = "";
  inet_ntop(count > 1 ? AF_INET6 : AF_INET, words, text, sizeof text);
  return text;
}

}  // namespace

int TEBONetIsPortRangeUsed(int first, int last, int protocol) { return !PortsInUse(first, last, protocol).empty(); }

int TEBONetGetPortUsedInRange(int *ports, int *count, int first, int last, int protocol) {
  if (INVALID(!ports || !count || *count < 0)) return -1;
  const std::vector<int> used = PortsInUse(first, last, protocol);
  *count = static_cast<int>(std::min(used.size(), static_cast<size_t>(*count)));
  std::copy_n(used.begin(), *count, ports);
  return 0;
}

int TEBONetGetTCPConByPort(PTLIBSZLIST *peers, int port, int ipv4, int ipv6) {
  if (INVALID(!peers || !*peers)) return -1;
  for (const auto &[isWanted, path] : {std::pair(ipv4, "/proc/net/tcp"), std::pair(ipv6, "/proc/net/tcp6")}) {
    const auto add = [&](int own, std::string_view peer, std::string_view state) {
      if (state == kEstablished && (port == 0 || own == port)) TLIBCSzListPush(peers, PeerText(peer).c_str());
    };
    if (isWanted && !ForEachSocket(path, add)) return FAILED("NetGetTCPConByPort from %s failed", path);
  }
  return 0;
}
