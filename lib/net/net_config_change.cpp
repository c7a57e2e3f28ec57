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

static std::vector<std::string> NamesOf(const Chores &interfaces) {
  std::vector<std::string> names;
  for (const Chore &each : interfaces) names.push_back(each[1]);
  return names;
}

static int Start(Chores &interfaces) {
  const std::vector<std::string> names = NamesOf(interfaces);
  RunNetworkScript("start", names);
  for (Deadline end(10); !HaveAddresses(names) && end.Sleep();) continue;
  ApplyIpv6ConfigsOn(names);  // also of the virtual networks on them, which were down, too
  interfaces.clear();
  return 0;
}

// The virtual networks on a bond go with it each time it is made anew. Their DHCP clients are left, and would keep new ones away.
static int StartMissing(Chores &networks) {
  std::erase_if(networks,
                [](const Chore &each) { return if_nametoindex(each[1].c_str()) || !if_nametoindex(each[2].c_str()); });
  if (networks.empty()) return 0;
  RunNetworkScript("stop", NamesOf(networks));
  return Start(networks);
}
static constexpr ChoreStep kLiveSteps[] = {{"start", Start}, {"network", StartMissing}};

// A bond that is made anew has its ports once they are started, too.
static std::vector<std::string> WithPorts(const std::vector<std::string> &interfaces) {
  const KeepRecord keep;
  std::vector<std::string> all;
  for (const std::string &interface : interfaces) {
    all.push_back(interface);
    StringList ports;
    if (TEBONetLinkAggrPhyGet(interface.c_str(), &ports.get) < 1) continue;
    for (const char *port : ports)
      if (std::find(interfaces.begin(), interfaces.end(), port) == interfaces.end()) all.emplace_back(port);
  }
  return all;
}

void BringBack(Place caller) {
  const KeepRecord keep;
  DoChores(kLiveChores, kLiveSteps, caller);
  GiveRoutesBack(caller);
}

// The rules of the firewall and the limits of traffic, to another interface.
static int MoveRules(Chores &moves) {
  std::erase_if(moves, [](const Chore &move) {
    int result = 0;
    for (const std::string folder : {"/etc/firewall", "/etc/tc", "/etc/fw_security"}) {
      const auto file = [&](const std::string &interface) {
        return Format("%s/%s.conf", folder.c_str(), interface.c_str());
      };
      const bool isKept = move[0] == kMissingRules && access(file(move[2]).c_str(), F_OK) == 0;
      if (isKept ? unlink(file(move[1]).c_str()) != 0 && errno != ENOENT
                 : TEBOFwChangeInterface(folder.c_str(), move[1].c_str(), move[2].c_str()) < 0)
        result = -1;
    }
    return result == 0;
  });
  return moves.empty() ? 0 : -1;
}
static int ForgetMtu(Chores &interfaces) {
  for (const Chore &each : interfaces) TLIBCINFORemoveKey((each[1] + "_mtu").c_str());
  interfaces.clear();
  return 0;
}
static constexpr ChoreStep kStoredSteps[] = {{"rules", MoveRules}, {kMissingRules, MoveRules}, {"mtu", ForgetMtu}};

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
  names = WithPorts(names);
  const std::string notedBefore = ReadFile(kStoredChores).value_or("");
  std::vector<NewText> note;
  if (NoteChores(note, kStoredChores, following, caller) < 0) return -1;
  const auto routes = GatewayRoutesOf(names, caller);
  const auto networks = NetworksOn(names);
  if (!routes || !networks) return -1;
  Chores down;
  for (const NET_VLAN_INFO &each : *networks) down.push_back({"network", each.name, each.base});
  for (const std::string &interface : names) down.push_back({"start", interface});

  const auto replace = [&](const InterfacePlan &now) -> int {
    if (NoteRoutes(names, *routes, caller) < 0 || NoteChores(kLiveChores, down, caller) < 0) return -1;
    RunNetworkScript("stop", names);
    const int written = ReplaceInterfaceConfigs(now, note, caller);
    BringBack(caller);
    UseStoredGateway();  // where the old one can't be reached by the new addresses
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
