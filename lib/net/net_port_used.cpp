// The ports that are open on this machine.
#include "common/common.h"

#include <tebosdk/net.h>

namespace {

// Each once. Those of connections that started here are no ports that somebody offers.
std::vector<int> PortsInUse(int first, int last, int protocol) {
  // The state of a listening TCP socket in these tables.
  constexpr std::string_view kListening = "0A";
  std::vector<int> ports;
  const bool isTcp = protocol == NET_PROTOCOL_TCP;
  // IPv4 and IPv6 sockets have separate tables. One that can't be read is logged and counts as
  // empty, so the other still adds its ports.
  for (const char *path : {isTcp ? "/proc/net/tcp" : "/proc/net/udp", isTcp ? "/proc/net/tcp6" : "/proc/net/udp6"}) {
    const auto table = ReadFile(path);
    if (!table) LOG(LOG_ERR, "Fail to open [%s], errno=[%d/%m]", path, errno);
    for (const std::string_view line : Split(table ? std::string_view(*table) : std::string_view(), "\n")) {
      const auto fields = Split(line);  // "0: 0100007F:0016 00000000:0000 0A ..."
      // UDP has no listening state, so there each row counts.
      if (fields.size() < 4 || (isTcp && fields[3] != kListening)) continue;
      // The port is hexadecimal: "0100007F:0016" gives 22. The heading of the UDP tables has no
      // number here and drops out.
      const auto port = ParseNumber(fields[1].substr(fields[1].find(':') + 1), 16);
      if (port && first <= *port && *port <= last && std::find(ports.begin(), ports.end(), *port) == ports.end())
        ports.push_back(*port);
    }
  }
  return ports;
}

}  // namespace

int TEBONetIsPortRangeUsed(int first, int last, int protocol) { return !PortsInUse(first, last, protocol).empty(); }

// On entry count is the room in ports, on return the number stored: with five used and room for
// three it becomes 3.
int TEBONetGetPortUsedInRange(int *ports, int *count, int first, int last, int protocol) {
  if (INVALID(!ports || !count || *count < 0)) return -1;
  const std::vector<int> used = PortsInUse(first, last, protocol);
  *count = static_cast<int>(std::min(used.size(), static_cast<size_t>(*count)));
  std::copy_n(used.begin(), *count, ports);
  return 0;
}
