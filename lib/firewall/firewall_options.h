// Ports and addresses as options of iptables.
#pragma once

#include <tebosdk/firewall.h>

#include <optional>
#include <string>
#include <vector>

// The ports ("80", "5000-5010") as options, as many lines as they need.
std::vector<std::string> PortOptions(const std::vector<std::string> &ports, bool isSource);

// An address, a network, a range, or the countries of a source.
struct AddressOption {
  int family;                         // AF_INET, AF_INET6; 0 for both
  std::vector<std::string> texts[2];  // for IPv4 and IPv6: each needs a line of its own. An empty one is any address
};
std::optional<AddressOption> ParseAddress(const char *address, bool isSource);

// Where a rule counts; nothing, logged, when that is nowhere.
struct RuleAddresses {
  int family;  // as above, of both
  AddressOption source, destination;
  bool isForRouter;
};
std::optional<RuleAddresses> ParseAddresses(const TEBO_FW_RULES &rule);
