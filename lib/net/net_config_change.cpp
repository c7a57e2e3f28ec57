// Changes of several interfaces at once: their configurations, and then the interfaces themselves.
#include "common/common.h"

#include <arpa/inet.h>

#include <deque>

#include "base/deadline.h"
#include "common/chores.h"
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

int ReplaceInterfaceConfigs(const InterfaceConfigs &configs, Place caller) {
  const FileLock lock(LOCK_NETWORK | TLIBC_LOCK_EXCLUSIVE, 5);
  if (!lock) return FAIL_AT(caller, kErrLock, "Failed to lock the network's configuration");
  std::deque<ChangeLock> files;
  std::vector<NewText> texts;
  for (const auto &[interface, text] : configs) {
    const std::string path = InterfaceFile(interface.c_str());
    files.emplace_back(path, 30);
    if (files.back().Code()) return FAIL_AT(caller, files.back().Code(), "Failed to lock %s, errno=%m", path.c_str());
    texts.push_back({path, text, 0644});
  }
  if (ReplaceTogether(kInterfaceJournal, texts, {}, caller) < 0) return -1;
  for (const auto &[interface, text] : configs)
    if (text.empty()) unlink(InterfaceFile(interface.c_str()).c_str());
  return 0;
}

// Whether the interfaces have the addresses that their configurations give them.
static bool HaveAddresses(const InterfaceConfigs &configs) {
  return std::all_of(configs.begin(), configs.end(), [](const auto &config) {
    const auto &[interface, text] = config;
    in_addr wanted;
    uint32_t ip, netmask;
    return KeyOf(text, "BOOTPROTO") != "static" || !inet_aton(KeyOf(text, "IPADDR").c_str(), &wanted) ||
           (TLIBNetGetIfCfg(interface.c_str(), &ip, &netmask) && ip == wanted.s_addr);
  });
}

// Interfaces that are down for a change. A start of the machine brings them up by itself.
static constexpr char kDown[] = "/run/tebosdk.interfaces";

static int Start(Chores &interfaces) {
  std::vector<std::string> names;
  for (const Chore &each : interfaces) names.push_back(each[1]);
  RunNetworkScript("start", names);
  interfaces.clear();
  return 0;
}
static constexpr ChoreStep kAfterChange[] = {{"start", Start}};

static int Replace(const InterfaceConfigs &configs, Place caller) {
  std::vector<std::string> names;
  Chores starts;
  for (const auto &[interface, text] : configs) {
    names.push_back(interface);
    starts.push_back({"start", interface});
  }
  if (NoteChores(kDown, starts, caller) < 0) return -1;
  RunNetworkScript("stop", names);
  const int written = ReplaceInterfaceConfigs(configs, caller);
  DoChores(kDown, kAfterChange, caller);
  return written;
}

static int Change(const InterfaceConfigs &configs, const std::function<bool()> &isInForce, Place caller) {
  InterfaceConfigs before;
  for (const auto &[interface, text] : configs) before.emplace_back(interface, ReadInterfaceConfig(interface));
  if (Replace(configs, caller) < 0) return -1;
  for (Deadline end(10);;) {
    if (isInForce() && HaveAddresses(configs)) return 0;
    if (!end.Sleep()) break;
  }
  FAIL_AT(caller, kErrCommand, "The network did not take the change of %s: all is as before",
          configs.front().first.c_str());
  const KeepRecord keep;
  Replace(before, caller);
  return -1;
}

// Who asks may be cut off with the network that he came by.
int ChangeInterfaces(const InterfaceConfigs &configs, const std::function<bool()> &isInForce, Place caller) {
  DoChores(kDown, kAfterChange, caller);
  const auto result = OutliveCaller([&] { return Change(configs, isInForce, caller); }, caller);
  if (!result && FinishTogether(kInterfaceJournal, caller) == 0) {  // it was killed
    const KeepRecord keep;
    DoChores(kDown, kAfterChange, caller);
  }
  return result.value_or(-1);
}
