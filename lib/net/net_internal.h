#pragma once

#include <net/if.h>
#include <tebosdk/net.h>

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/change.h"
#include "common/chores.h"
#include "common/config_text.h"
#include "common/failure.h"
#include "common/interface_names.h"

// Where the start-up scripts read an interface's configuration, and what its DHCP client has got.
inline std::string InterfaceFile(const char *interface) {
  return std::string("/etc/sysconfig/network-scripts/ifcfg-") + interface;
}
inline std::string LeaseFile(const char *interface) { return std::string("/etc/dhcpc/dhcpcd-") + interface + ".info"; }

// Brings interfaces down or up, as their configuration says: "stop" or "start". The script's own failures are its own.
void RunNetworkScript(const char *action, const std::vector<std::string> &interfaces);

// Configurations of interfaces, by their names; one without a text goes.
using InterfaceConfigs = std::vector<std::pair<std::string, std::string>>;
using InterfacePlan = std::function<InterfaceConfigs()>;  // what they are to be, from what they are at that moment
// The virtual network that an interface has its address from, while others lie on it: the next one to go gives its own.
inline constexpr char kAddressFrom[] = "ADDRESS_FROM";
std::string ReadInterfaceConfig(const std::string &interface);  // empty when there is none
// Held by whoever changes interfaces, from the first look at them to the end. What a killed change has left is done first.
inline constexpr char kInterfaceJournal[] = "/etc/sysconfig/network-scripts/.changing";
class InterfacesLock {
 public:
  explicit InterfacesLock(int seconds = 60, Place caller = Here());
  explicit operator bool() const { return static_cast<bool>(lock_); }

 private:
  TogetherLock lock_;
};

// The same for who gives an interface an address. That takes it out of its bond, but not out of one that it has joined while
// he waited for his turn.
class AddressLock {
 public:
  explicit AddressLock(const char *interface, Place caller = Here());
  explicit operator bool() const { return isReady_; }

 private:
  const std::string bond_;
  const InterfacesLock lock_;
  const bool isReady_;
};

// Replaces configurations, and other files with them: all or none. 0 or -1.
int ReplaceInterfaceConfigs(const InterfacePlan &plan, const std::vector<NewText> &more = {}, Place caller = Here());
// The same with the interfaces restarted around it. When the change isn't in force some seconds later, all is taken back.
// It comes to its end also when the caller is killed meanwhile, with what is to follow it: {"rules", from, to} moves rules
// and limits to another interface, {kMissingRules, from, to} where that has none, {"mtu", name} forgets a setting.
inline constexpr char kMissingRules[] = "missing rules";
int ChangeInterfaces(const InterfacePlan &plan, const Chores &following, const std::function<bool()> &isInForce,
                     Place caller = Here());

// Gives back what is noted and gone: interfaces that are down for a change, and routes.
void BringBack(Place caller = Here());

// Held for moments by whoever changes routes. Never while a script runs: it may want to change them, too.
class RoutesLock {
 public:
  explicit RoutesLock(Place caller = Here());
  explicit operator bool() const { return lock_.Code() == 0; }

 private:
  ChangeLock lock_;
};

// The routes over gateways behind some interfaces, and the virtual networks on them; nothing, recorded, when they can't be read.
std::optional<std::string> GatewayRoutesOf(const std::vector<std::string> &interfaces, Place caller = Here());
// Notes them before a change that the kernel drops them for, with others that come back where these leave room. 0 or -1.
int NoteRoutes(const std::vector<std::string> &interfaces, const std::string &more = "", Place caller = Here());
void GiveRoutesBack(Place caller = Here());
// Gives back what a killed change has noted, unless another one is running.
void FinishKilledChange();
// Both, around a change that takes a moment: its result, or false.
bool KeepRoutes(const char *interface, const std::function<bool()> &change, Place caller = Here());
// The first of the default routes that a change will give back, or INT_MAX; and that a new one stands in its place. Callers hold a
// RoutesLock.
int NotedDefaultMetric();
int NoteNewDefault(const std::string &gateway, int metric, Place caller = Here());  // 0 or -1
// The stored gateway, for an interface that has come up, unless there is another way out.
void UseStoredGateway();
void LeadOnceMore(const char *interface);  // that, and its IPv6, for one that has come up

// The virtual networks on some interfaces, without those that are among these; nothing, recorded, when they can't be read.
std::optional<std::vector<NET_VLAN_INFO>> NetworksOn(const std::vector<std::string> &interfaces);

// One of the kernel's switches of an interface for IPv6.
bool SetIpv6Switch(const char *interface, const char *name, int value);
// All addresses of an interface; nothing, recorded, when they can't be read.
std::optional<std::vector<NET_V6_ADDR_INFO>> ReadIpv6Addresses(const char *interface);
// Waits until the kernel has found out whether an interface's addresses of a scope are free, for five seconds at most.
void WaitForIpv6(const char *interface, int scope);
void ApplyIpv6Config(const char *interface);  // what is stored, for the kernel once more
// The same where something is stored, for interfaces that were down, and for the virtual networks on them.
void ApplyIpv6ConfigsOn(std::vector<std::string> interfaces);
void RenewDhcpv6Lease(const char *interface);
bool HasOwnAddresses(const char *interface);  // no port of a bond or a bridge, nor the loopback
int SetPersistedLinkLocal(const std::string &interface, bool persist);  // 0 or -1

// Each interface that there is: containers alone may have more than NET_INTERFACES_MAX. None, recorded, when they can't be read.
std::vector<NET_STAT_INFO> AllStats();

// Asks the kernel about interfaces.
class InterfaceSocket {
 public:
  InterfaceSocket();
  explicit operator bool() const { return static_cast<bool>(socket_); }
  // One of the SIOCGIF... requests; false with errno.
  bool Ask(unsigned long request, const char *interface, ifreq *answer) const;
  bool Flags(const char *interface, int *flags) const;
  // The dotted text of an address request; false when there is none.
  bool Address(unsigned long request, const char *interface, char *text, size_t size) const;
  void Describe(const char *interface, int flags, NET_INTERFACE_INFO *info) const;

 private:
  Fd socket_;
};
