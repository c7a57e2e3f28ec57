// Routes over gateways. The kernel drops them with an interface's last address, also when the next one is of the same network,
// and when an interface goes down. So they are noted before such a change, and given back after it.
#include "common/common.h"

#include <limits.h>

#include "net/net_internal.h"

namespace {

constexpr char kNote[] = "/run/tebosdk.routes";  // there from the beginning of a change to its end

struct Route {
  std::string interface, rest;  // "lan1", "default via 10.1.0.9 metric 5"
  bool operator==(const Route &) const = default;

  bool IsDefault() const { return rest.starts_with("default "); }
  int Metric() const {
    const size_t place = rest.find(" metric ");
    return place == std::string::npos ? 0 : atoi(rest.c_str() + place + strlen(" metric "));
  }
};
using Routes = std::vector<Route>;

// Nothing, recorded, when they can't be read.
std::optional<Routes> ReadRoutes(Place caller = Here()) {
  Routes routes;
  const ToolOutput output = RunForOutput({"/sbin/ip", "-4", "route", "show"});
  if (output.status != 0) return FAIL_AT(caller, kErrCommand, "Failed to read the routes"), std::nullopt;
  for (const std::string_view line : output.Lines()) {
    const auto words = Split(line);
    if (std::find(words.begin(), words.end(), "via") == words.end() || words[0] == "nexthop") continue;
    Route &route = routes.emplace_back();
    for (size_t i = 0; i < words.size(); i++)
      if (words[i] == "dev" && i + 1 < words.size())
        route.interface = words[++i];
      else if (words[i] == "src")
        i++;  // an address that may go
      else if (words[i] != "linkdown" && words[i] != "dead")
        route.rest.append(words[i]).append(" ");
  }
  return routes;
}

std::string Written(const Routes &routes) {
  std::string text;
  for (const Route &route : routes) text.append(route.interface).append("\t").append(route.rest).append("\n");
  return text;
}
Routes Parsed(std::string_view text) {
  Routes routes;
  for (const std::string_view line : Split(text, "\n")) {
    const size_t tab = std::min(line.find('\t'), line.size() - 1);
    routes.push_back({std::string(line.substr(0, tab)), std::string(line.substr(tab + 1))});
  }
  return routes;
}

int WriteNote(const std::string &text, Place caller) {
  const int code = ReplaceFile(kNote, text, 0600);
  return code ? FAIL_AT(caller, code, "Failed to write %s, errno=%m", kNote) : 0;
}

// Those that are gone, as far as their gateways can still be reached: by another interface where the old one is now a port
// of a bond, or the other way round.
void AddMissing(const Routes &routes) {
  const KeepRecord keep;
  const Routes now = routes.empty() ? Routes() : ReadRoutes().value_or(Routes());
  for (const Route &route : routes) {
    if (std::any_of(now.begin(), now.end(), [&](const Route &each) { return each.rest == route.rest; })) continue;
    Arguments command = {"/sbin/ip", "route", "add"};
    for (const std::string_view word : Split(std::string_view(route.rest))) command.emplace_back(word);
    Arguments same = command;
    same.insert(same.end(), {"dev", route.interface});
    if (Run(same) != 0) Run(command);
  }
}

}  // namespace

RoutesLock::RoutesLock(Place caller) : lock_(kNote, 30) {
  if (lock_.Code()) FAIL_AT(caller, lock_.Code(), "Failed to lock %s, errno=%m", kNote);
}

std::optional<std::string> GatewayRoutesOf(const std::vector<std::string> &interfaces, Place caller) {
  auto routes = ReadRoutes(caller);
  if (!routes) return std::nullopt;
  std::erase_if(*routes, [&](const Route &route) {
    const std::string base = route.interface.substr(0, route.interface.find('.'));
    return std::none_of(interfaces.begin(), interfaces.end(),
                        [&](const std::string &each) { return each == route.interface || each == base; });
  });
  return Written(*routes);
}

int NoteRoutes(const std::vector<std::string> &interfaces, const std::string &more, Place caller) {
  const RoutesLock lock(caller);
  const auto own = lock ? GatewayRoutesOf(interfaces, caller) : std::nullopt;
  return own ? WriteNote(ReadFile(kNote).value_or("") + *own + more, caller) : -1;
}

void GiveRoutesBack(Place caller) {
  const RoutesLock lock(caller);
  const auto noted = lock ? ReadFile(kNote) : std::nullopt;
  if (!noted) return;
  AddMissing(Parsed(*noted));
  unlink(kNote);
}

void FinishKilledChange() {
  const KeepRecord keep;
  if (access(kNote, F_OK) == 0) InterfacesLock(0);
}

bool KeepRoutes(const char *interface, const std::function<bool()> &change, Place caller) {
  const RoutesLock lock(caller);
  const auto own = lock ? GatewayRoutesOf({interface}, caller) : std::nullopt;
  const auto noted = ReadFile(kNote);  // of a longer change, at whose end they come back
  if (!own || WriteNote(*own + noted.value_or(""), caller) < 0) return false;
  const bool isDone = change();
  AddMissing(Parsed(*own));
  if (noted)
    WriteNote(*noted, caller);
  else
    unlink(kNote);
  return isDone;
}

int NotedDefaultMetric() {
  int metric = INT_MAX;
  for (const Route &route : Parsed(ReadFile(kNote).value_or("")))
    if (route.IsDefault()) metric = std::min(metric, route.Metric());
  return metric;
}

int NoteNewDefault(const std::string &gateway, int metric, Place caller) {
  const auto noted = ReadFile(kNote);
  if (!noted) return 0;
  const auto now = ReadRoutes(caller);
  if (!now) return -1;
  Routes routes = Parsed(*noted);
  const auto isOfMetric = [metric](const Route &route) { return route.IsDefault() && route.Metric() == metric; };
  std::erase_if(routes, isOfMetric);
  for (const Route &route : *now)
    if (isOfMetric(route) && route.rest.starts_with("default via " + gateway + " ")) routes.push_back(route);
  return WriteNote(Written(routes), caller);
}
