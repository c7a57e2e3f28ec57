// Changes of several interfaces at once: their configurations, and then the interfaces themselves.
#include "common/common.h"

#include <arpa/inet.h>
#include <tebosdk/firewall.h>

#include <deque>

#include "base/deadline.h"
#include "base/pipe.h"
#include "common/background.h"
#include "common/outlive_caller.h"
#include "net/net_internal.h"

void RunNetworkScript(const char *action, const std::vector<std::string> &interfaces) {
  Arguments command = {"/etc/rc.network", action};
  command.insert(command.end(), interfaces.begin(), interfaces.end());
  Run(command);
}

std::string ReadInterfaceConfig(const std::string &interface) {
  return ReadFile(InterfaceFile(interface.c_str())).value_or("");
}

int ReplaceInterfaceConfigs(const InterfacePlan &plan, const std::vector<NewText> &more, Place caller) {
  const FileLock lock(LOCK_NETWORK | TLIBC_LOCK_EXCLUSIVE, 5);
  if (!lock) return FAIL_AT(caller, kErrLock, "Failed to lock the network's configuration");
  std::deque<ChangeLock> files;
  for (const auto &[interface, text] : plan()) {
    const std::string path = InterfaceFile(interface.c_str());
    files.emplace_back(path, 30);
    if (files.back().Code()) return FAIL_AT(caller, files.back().Code(), "Failed to lock %s, errno=%m", path.c_str());
    if (!ReadFile(path) && errno != ENOENT)
      return FAIL_AT(caller, kErrRead, "Failed to read %s, errno=%m", path.c_str());
  }
  std::vector<NewText> texts = more;
  for (const auto &[interface, text] : plan())  // others may have changed one until now
    texts.push_back({InterfaceFile(interface.c_str()), text, text.empty() ? kGone : 0644});
  return ReplaceTogether(kInterfaceJournal, texts, {}, caller);
}

// Whether the interfaces have the addresses that their configurations give them.
static bool HaveAddresses(const std::vector<std::string> &interfaces) {
  return std::all_of(interfaces.begin(), interfaces.end(), [](const std::string &interface) {
    const std::string config = ReadInterfaceConfig(interface);
    in_addr wanted;
    uint32_t ip, netmask;
    return KeyOf(config, "BOOTPROTO") != "static" || !inet_aton(KeyOf(config, "IPADDR").c_str(), &wanted) ||
           (TLIBNetGetIfCfg(interface.c_str(), &ip, &netmask) && ip == wanted.s_addr);
  });
}

// What the kernel has to get back after a change. The next start of the machine makes it all by itself.
static constexpr char kLiveChores[] = "/run/tebosdk.interfaces";
// What follows configurations; it changes in one with them.
static constexpr char kStoredChores[] = "/etc/sysconfig/network-scripts/.following";

static int Start(Chores &interfaces) {
  std::vector<std::string> names;
  for (const Chore &each : interfaces) names.push_back(each[1]);
  RunNetworkScript("start", names);
  for (Deadline end(10); !HaveAddresses(names) && end.Sleep();) continue;
  interfaces.clear();
  return 0;
}

// The routes over gateways: the interface of each, and what else there is to say.
static Chores GatewayRoutes() {
  Chores routes;
  const ToolOutput output = RunForOutput({"/sbin/ip", "-4", "route", "show"});
  for (const std::string_view line : output.Lines()) {
    const auto words = Split(line);
    if (std::find(words.begin(), words.end(), "via") == words.end() || words[0] == "nexthop") continue;
    Chore route = {"route", "", ""};
    for (size_t i = 0; i < words.size(); i++)
      if (words[i] == "dev" && i + 1 < words.size())
        route[1] = words[++i];
      else if (words[i] == "src")
        i++;  // an address that may go
      else if (words[i] != "linkdown" && words[i] != "dead")
        route[2].append(words[i]).append(" ");
    routes.push_back(route);
  }
  return routes;
}

// Those that are gone, as far as their gateways can still be reached: by another interface where the old one is now a port
// of a bond, or the other way round.
static int GiveRoutesBack(Chores &routes) {
  const Chores now = GatewayRoutes();
  for (const Chore &route : std::exchange(routes, {})) {
    if (std::any_of(now.begin(), now.end(), [&](const Chore &each) { return each[2] == route[2]; })) continue;
    Arguments command = {"/sbin/ip", "route", "add"};
    for (const std::string_view word : Split(std::string_view(route[2]))) command.emplace_back(word);
    Arguments same = command;
    same.insert(same.end(), {"dev", route[1]});
    if (Run(same) != 0) Run(command);
  }
  return 0;
}

// The virtual networks on a bond go with it each time it is made anew.
static int StartMissing(Chores &networks) {
  std::erase_if(networks,
                [](const Chore &each) { return if_nametoindex(each[1].c_str()) || !if_nametoindex(each[2].c_str()); });
  return networks.empty() ? 0 : Start(networks);
}
static constexpr ChoreStep kLiveSteps[] = {{"start", Start}, {"network", StartMissing}, {"route", GiveRoutesBack}};

// Those of some interfaces, and of the virtual networks on them.
static Chores GatewayRoutesOf(const std::vector<std::string> &interfaces) {
  Chores routes = GatewayRoutes();
  std::erase_if(routes, [&](const Chore &route) {
    const std::string base = route[1].substr(0, route[1].find('.'));
    return std::none_of(interfaces.begin(), interfaces.end(),
                        [&](const std::string &each) { return each == route[1] || each == base; });
  });
  return routes;
}

static Chores NetworksOn(const std::vector<std::string> &interfaces) {
  Chores networks;
  const KeepRecord keep;
  NET_VLAN_INFO *list;
  int count;
  if (TLIBNetVlanEnum(&list, &count) < 0) return networks;
  const Heap<NET_VLAN_INFO> owner(list);
  const auto has = [&](const char *name) {
    return std::find(interfaces.begin(), interfaces.end(), name) != interfaces.end();
  };
  for (int i = 0; i < count; i++)
    if (has(list[i].base) && !has(list[i].name)) networks.push_back({"network", list[i].name, list[i].base});
  return networks;
}

int NoteRoutes(const std::vector<std::string> &interfaces, Place caller) {
  return NoteChores(kLiveChores, GatewayRoutesOf(interfaces), caller);
}

void BringBack(Place caller) {
  const KeepRecord keep;
  DoChores(kLiveChores, kLiveSteps, caller);
}

// The rules of the firewall and the limits of traffic, to another interface.
static int MoveRules(Chores &moves) {
  std::erase_if(moves, [](const Chore &move) {
    int result = 0;
    for (const char *folder : {"/etc/firewall", "/etc/tc", "/etc/fw_security"})
      if (TEBOFwChangeInterface(folder, move[1].c_str(), move[2].c_str()) < 0) result = -1;
    return result == 0;
  });
  return moves.empty() ? 0 : -1;
}
static int ForgetMtu(Chores &interfaces) {
  for (const Chore &each : interfaces) TLIBCINFORemoveKey((each[1] + "_mtu").c_str());
  interfaces.clear();
  return 0;
}
static constexpr ChoreStep kStoredSteps[] = {{"rules", MoveRules}, {"mtu", ForgetMtu}};

InterfacesLock::InterfacesLock(int seconds, Place caller) : lock_(kInterfaceJournal, seconds, caller) {
  const KeepRecord keep;
  if (!lock_) return;
  BringBack(caller);
  DoChores(kStoredChores, kStoredSteps, caller);
}

static bool ComesInForce(const std::vector<std::string> &interfaces, const std::function<bool()> &isInForce) {
  for (Deadline end(10); HaveAddresses(interfaces);) {
    if (isInForce()) return true;
    if (!end.Sleep()) break;
  }
  return false;
}

// The caller and the process that makes the change may be killed together, with the interfaces down, and then nobody
// can reach the machine to take the lock once more, which would complete the change. So a third process completes it,
// unless it gets a line before the end of the returned descriptor.
static Fd KeepWatch(Place caller) {
  Pipe life;
  if (!life) return Fd();
  const pid_t session = getsid(0);
  const auto watch = [session] {
    char done;
    if (TEMP_FAILURE_RETRY(read(kAnswers, &done, 1)) != 0) return;
    WaitForToolsOf(session);
    const InterfacesLock lock(600);
  };
  InBackground(watch, life.out.Get(), caller);
  return std::move(life.in);
}

int ChangeInterfaces(const InterfacePlan &plan, const Chores &following, const std::function<bool()> &isInForce,
                     Place caller) {
  const auto stored = [](InterfaceConfigs configs) {
    for (auto &[interface, text] : configs) text = ReadInterfaceConfig(interface);
    return configs;
  };
  InterfaceConfigs before, made;
  const auto make = [&] {
    made = plan();
    before = stored(made);
    return made;
  };
  const auto takeBack = [&] {
    InterfaceConfigs now = stored(made);
    for (size_t i = 0; i < now.size(); i++)
      now[i].second = WithLaterChanges(before[i].second, made[i].second, now[i].second);
    return now;
  };
  std::vector<std::string> names;
  for (const auto &[interface, text] : make()) names.push_back(interface);
  const std::string notedBefore = ReadFile(kStoredChores).value_or("");
  std::vector<NewText> note;
  if (NoteChores(note, kStoredChores, following, caller) < 0) return -1;
  Chores down = GatewayRoutesOf(names), networks = NetworksOn(names);
  down.insert(down.end(), networks.begin(), networks.end());
  for (const std::string &interface : names) down.push_back({"start", interface});

  const auto replace = [&](const InterfacePlan &now) -> int {
    if (NoteChores(kLiveChores, down, caller) < 0) return -1;
    RunNetworkScript("stop", names);
    const int written = ReplaceInterfaceConfigs(now, note, caller);
    BringBack(caller);
    return written;
  };
  const auto complete = [&]() -> int {
    if (ComesInForce(names, isInForce)) return DoChores(kStoredChores, kStoredSteps, caller);
    FAIL_AT(caller, kErrCommand, "The network did not take the change of %s: it is taken back", names.front().c_str());
    const KeepRecord keep;
    if (!note.empty()) note.front().text = notedBefore;
    replace(takeBack);
    return -1;
  };
  // The caller may be ended when the network goes down that its user is connected by.
  const auto change = [&] {
    const Fd life = KeepWatch(caller);
    const int changed = replace(make) < 0 ? -1 : complete();
    WriteAll(life.Get(), "\n");
    return changed;
  };
  const auto result = OutliveCaller(change, caller);
  if (result) return *result;
  // That process was killed.
  FinishTogether(kInterfaceJournal, caller);
  BringBack(caller);
  return stored(made) == before ? -1 : complete();
}
