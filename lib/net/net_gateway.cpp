#include "common/common.h"

#include <arpa/inet.h>
#include <limits.h>

#include "net/net_internal.h"

namespace {

constexpr char kStored[] = "/etc/sysconfig/network", kGatewayKey[] = "GATEWAY";

struct DefaultRoute {
  std::string interface, gateway;
  int metric;
};

// The default routes with some flags, in the kernel's order; nothing, recorded, when they can't be read.
constexpr uint32_t kUp = 1, kUpByGateway = 3;
std::optional<std::vector<DefaultRoute>> ReadDefaultRoutes(uint32_t flags = kUpByGateway) {
  constexpr char kTable[] = "/proc/net/route";
  const auto table = ReadFile(kTable);
  if (!table) return FAIL(kErrOpen, "Failed to open %s, errno=[%s/%d]", kTable, strerror(errno), errno), std::nullopt;
  std::vector<DefaultRoute> routes;
  auto lines = Split(std::string_view(*table), "\n");
  for (size_t i = 1; i < lines.size(); i++) {
    const auto fields = Split(lines[i]);
    if (fields.size() < 11)
      return FAIL(kErrMalformed, "Unknow kernel routing table format, errno=[%s/%d]", strerror(errno), errno),
             std::nullopt;
    const auto number = [&](size_t field) { return ParseNumber<uint32_t>(fields[field], 16).value_or(0); };
    if ((number(3) & flags) == flags && number(1) == 0 && number(7) == 0)
      routes.push_back({std::string(fields[0]), TEBONetNtoa(number(2)), ParseNumber(fields[6]).value_or(0)});
  }
  return routes;
}

// No host has 0.0.0.0, a loopback address or a group's.
bool IsHost(const char *ip) {
  in_addr address;
  if (inet_pton(AF_INET, ip, &address) != 1) return false;
  const uint32_t first = ntohl(address.s_addr) >> 24;
  return first != 0 && first != IN_LOOPBACKNET && first < 224;
}

bool HasCable(const std::string &interface) {
  int flags;
  return InterfaceSocket().Flags(interface.c_str(), &flags) && flags & IFF_RUNNING;
}

// The interface to a gateway's network, one that has a cable before others; empty when there is none. Nothing when no other
// host has the address: it is this machine's own, or the network's.
std::optional<std::string> InterfaceTo(const char *gateway) {
  char own[IFNAMSIZ];
  if (!IsHost(gateway) || TEBONetIP2If(gateway, own, sizeof own)) return std::nullopt;
  std::string interface;
  int longest = 0;
  const ToolOutput routes = RunForOutput({"/sbin/ip", "-4", "route", "show", "match", gateway});
  for (const std::string_view line : routes.Lines()) {
    const auto words = Split(line);  // "10.1.0.0/16 dev lan1 ..."
    if (words.size() < 3 || words[1] != "dev" || words[0] == "default") continue;
    const size_t slash = words[0].find('/');
    const int prefix = slash == std::string_view::npos ? 32 : ParseNumber(words[0].substr(slash + 1)).value_or(0);
    if (prefix < 31 && words[0].substr(0, slash) == gateway) return std::nullopt;
    const std::string name(words[2]);
    if (prefix < longest || (prefix == longest && (HasCable(interface) || !HasCable(name)))) continue;
    interface = name;
    longest = prefix;
  }
  return interface;
}

int AddRoute(const char *action, const char *gateway, const std::string &interface, int metric) {
  Arguments command = {"/sbin/ip", "route", action, "default", "via", gateway, "metric", std::to_string(metric)};
  if (!interface.empty()) command.insert(command.end(), {"dev", interface});
  return Run(command);
}

void RemoveRoute(const DefaultRoute &route) {
  Run({"/sbin/ip", "route", "del", "default", "via", route.gateway, "dev", route.interface, "metric",
       std::to_string(route.metric)});
}

}  // namespace

int TEBONetDefaultGatewayGet(char *gateway, int size) {
  const AsRoot root;
  if (INVALID(!gateway || size < 1)) return -1;
  *gateway = '\0';
  const auto routes = ReadDefaultRoutes();
  if (!routes) return -1;
  if (!routes->empty()) CopyText(gateway, static_cast<size_t>(size), routes->front().gateway);
  return 0;
}

int TEBONetDefaultGatewayGetConf(char *gateway, int size) {
  const AsRoot root;
  if (!gateway || size < 1) return FAIL(kErrBadParameter, "Bad parameter.");
  if (TLIBCFileGetKeyValue(kStored, kGatewayKey, gateway, size, 0) >= 0) return 0;
  *gateway = '\0';
  return FAILED("Failed to get default gateway.");
}

int TEBONetDefaultGatewaySetConf(const char *gateway) {
  const AsRoot root;
  if (!gateway || !*gateway) return TLIBCFileRemoveKey(kStored, kGatewayKey) < 0 ? -1 : 0;
  if (!IsHost(gateway) && strcmp(gateway, "0.0.0.0") != 0) return RECORD(kErrBadAddress);  // that stands for none
  return TLIBCFileSetKeyValue(kStored, kGatewayKey, gateway, "%s=%s\n") > 0 ? 0 : -1;
}

// The new route is there before the old one goes. That of a dialled connection stays, whatever its metric.
int TEBONetDefaultGatewaySet(const char *gateway) {
  const AsRoot root;
  const bool isSet = gateway && *gateway;
  if (!isSet) FinishKilledChange();  // it would come back later
  const RoutesLock lock;
  auto routes = lock ? ReadDefaultRoutes() : std::nullopt;
  if (!routes) return -1;
  const auto interface = isSet ? InterfaceTo(gateway) : "";
  if (!interface) return RECORD(kErrBadAddress);
  const InterfaceSocket socket;
  // What a change of interfaces is about to give back is replaced, too. But a script that takes the route away with its
  // interface doesn't mean that.
  int flags, metric = isSet ? NotedDefaultMetric() : INT_MAX;
  std::erase_if(*routes, [&](const DefaultRoute &route) {
    return socket.Flags(route.interface.c_str(), &flags) && flags & IFF_POINTOPOINT;
  });
  for (const DefaultRoute &route : *routes) metric = std::min(metric, route.metric);
  const auto isOld = [metric](const DefaultRoute &route) { return route.metric == metric; };
  const auto isWanted = [&](const DefaultRoute &route) {
    return isSet && isOld(route) && route.gateway == gateway && (HasCable(route.interface) || !HasCable(*interface));
  };
  if (isSet && std::none_of(routes->begin(), routes->end(), isWanted)) {
    const int status = AddRoute("append", gateway, *interface, metric == INT_MAX ? 0 : metric);
    if (status != 0) return FAIL(kErrCommand, "failed to set default gateway %s (%d).", gateway, status);
  }
  for (const DefaultRoute &route : *routes)
    if (isOld(route) && !isWanted(route)) RemoveRoute(route);
  return isSet ? NoteNewDefault(gateway, metric == INT_MAX ? 0 : metric) : 0;
}

void UseStoredGateway() {
  const KeepRecord keep;
  const std::string gateway = KeyValue(kStored, kGatewayKey).value_or("");
  if (gateway.empty()) return;
  const RoutesLock lock;
  const auto routes = lock ? ReadDefaultRoutes(kUp) : std::nullopt;
  if (!routes || !routes->empty() || NotedDefaultMetric() != INT_MAX) return;
  if (const auto interface = InterfaceTo(gateway.c_str())) AddRoute("add", gateway.c_str(), *interface, 0);
}
