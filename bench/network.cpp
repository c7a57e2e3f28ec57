// The list of interfaces with all that belongs to them, and the firewall's text for many rules. It makes interfaces: run it
// in a copy of the machine.
#include <tebosdk/firewall.h>
#include <tebosdk/net.h>

#include "bench/measure.h"

namespace {

// Times listing 4 and then 60 interfaces with their addresses, counters and gateway, and then
// making the text of 2000 firewall rules. The rival of the second part loads /tmp/rules, the file
// named for our dump, so ours has to run first in each round. WriteRules must have stored the
// rules before that.
constexpr int kRules = 2000;

void Do(const std::string &command) { Require(system(command.c_str()) == 0, command.c_str()); }

// An interface counts only if it has an IPv4 address and at least one IPv6 address, and the number
// must be exactly the expected one. A default gateway has to be found, too.
bool ReadAllInterfaces(int expected) {
  std::vector<NET_INTERFACE_INFO> interfaces(NET_INTERFACES_MAX);
  std::vector<NET_STAT_INFO> stats(NET_INTERFACES_MAX);
  const int count = TLIBNetInterfaceEnum(interfaces.data(), NET_INTERFACES_MAX, 0);
  int found = 0;
  for (int i = 0; i < count; i++) {
    NET_V6_ADDR_INFO addresses[8];
    found += *interfaces[i].ip && TEBOLnxV6IPGet(interfaces[i].name, addresses, 8) > 0;
  }
  char gateway[20];
  return found == expected && TLIBNetStatGetAll(stats.data(), NET_INTERFACES_MAX) > count &&
         TEBONetDefaultGatewayGet(gateway, sizeof gateway) == 0 && *gateway;
}

void WriteRules() {
  FILE *file = TEBOFwRuleOpen("/etc/firewall", "global", 1);
  TEBO_FW_RULES rule = {};
  for (rule.id = 1; rule.id <= kRules; rule.id++) {
    std::string ports = rule.id % 2 ? Format("SELF:%d,8000-8010:dst", rule.id) : "SYS:ssh,cifs";
    rule.enabled = 1;
    // This points into a string that lives for one pass, so the rule is written before the pass
    // ends.
    rule.ports = ports.data();
    rule.protocol = 1;
    snprintf(rule.source, sizeof rule.source, "10.%d.%d.0/24", rule.id / 250, rule.id % 250);
    Require(TEBOFwRuleWrite(file, &rule) == 0, "a rule");
  }
  Require(TEBOFwRuleClose("/etc/firewall", file, "global") == 0, "the rules");
}

}  // namespace

int main() {
  Do("mount -t sysfs sysfs /sys; mkdir -p /run/netns; ip netns add other");
  PrintHeading();
  int made = 0;
  for (const int count : {4, 60}) {
    for (; made < count; made++)
      Do(Format(
          "ip link add lan%d type veth peer name port netns other && ip -n other link set port name port%d up && "
          "ip addr add 10.1.%d.1/24 dev lan%d && ip link set lan%d up && ip -6 addr add fd00:%d::1/64 dev lan%d",
          made, made, made, made, made, made + 1, made));
    // One route is enough for both sizes; it leads through the network of lan0.
    if (made == 4) Do("ip route add default via 10.1.0.2");
    Compare(
        51, Format("%d interfaces", count).c_str(), "ip -j", [count](int) { return ReadAllInterfaces(count); },
        [](int) { return system("ip -j -s addr > /dev/null && ip -j route > /dev/null") == 0; });
  }

  Do("ip link add lbr0 type bridge; mkdir -p /etc/firewall");
  Do("printf 'support_net_topology=\"yes\"\\nnet_topology=\"router\"\\n' > /etc/teboinfo.conf");
  WriteRules();
  const TEBO_FW_DUMP_FILES files = {"/tmp/rules", nullptr, 0};
  Compare(
      21, "text of 2000 rules", "loading it",
      [&](int) { return TEBOFwRulesDump("/etc/firewall", &files) == kRules + 1; },
      [](int) {
        // The dump's first line gives way to a header that declares the chains. With -n the rules
        // in other chains stay.
        return system(
                   "{ printf '*filter\\n:INPUT_FIREWALL -\\n:FORWARD_FIREWALL -\\n:TEBO_FORWARD_ACCEPT -\\n'; "
                   "tail -n +2 /tmp/rules; } | iptables-restore -n") == 0;
      });
}
