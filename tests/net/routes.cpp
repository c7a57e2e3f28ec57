/*
 * Checks what becomes of the default route and the other routes when a gateway, an address or a
 * link changes, also when callers work at once or are killed midway. Each case starts with
 * PutHosts, sets up a state with plain ip commands, calls the library and compares ip's output as
 * text. The gateway in force and the stored one are separate: TEBONetDefaultGatewaySet changes the
 * first, TEBONetDefaultGatewaySetConf the second. Timing is steered by scripts in the place of
 * system tools, which pause or kill and signal through files in /tmp.
 */
#include <arpa/inet.h>
#include <signal.h>
#include <sys/wait.h>
#include <tebosdk/net.h>

#include "tests/net/hosts.h"

namespace {

std::string Default() { return Shell("ip route show default"); }

// Runs a tool's real program once the test has put /tmp/go.
void HoldUp(const char *tool) {
  // The wrapper takes the tool's name and creates /tmp/reached as a sign that the library has got
  // this far. Once /tmp/go exists, later calls run through without a stop.
  Shell(Format("mv %s %s.real", tool, tool));
  Put(tool,
      Format("#!/bin/sh\ntouch /tmp/reached; until [ -e /tmp/go ]; do sleep 0.05; done\nexec %s.real \"$@\"\n", tool));
  Shell(Format("chmod 755 %s", tool));
}

}  // namespace

TEST("the default route changes without a moment without one") {
  PutHosts();
  Shell("ip addr add 10.1.0.2/16 dev lan1; ip tuntap add dev ppp0 mode tun; ip link set ppp0 up");
  // Nobody holds the tun device open, so it has no carrier and ip adds "linkdown". The blank
  // before the line break is ip's own, too.
  const std::string dialled = "default via 10.9.0.1 dev ppp0 metric 3 linkdown \n";
  char gateway[20];
  // Having no default route is no failure: the answer is 0 with an empty text.
  EQUAL(TEBONetDefaultGatewayGet(gateway, sizeof gateway), 0);
  EQUAL(gateway, "");
  EQUAL(TEBONetDefaultGatewaySet("10.1.0.9"), 0);
  EQUAL(TEBONetDefaultGatewaySet("10.1.0.8"), 0);
  EQUAL(TEBONetDefaultGatewayGet(gateway, sizeof gateway), 0);
  EQUAL(gateway, "10.1.0.8");
  EQUAL(TEBONetDefaultGatewaySet("10.7.0.1"), -1);                                             // it can't be reached
  for (const char *nobody : {"10.1.0.2", "10.1.0.0", "10.1.255.255", "127.0.0.1", "0.0.0.0"})  // nor is this one's own
    EQUAL(TEBONetDefaultGatewaySet(nobody), -1);
  EQUAL(TEBONetDefaultGatewaySetConf("127.0.0.1"), -1);
  EQUAL(TEBONetDefaultGatewaySetConf("0.0.0.0"), 0);    // a way to write that there is none
  Shell("ip route add default via 10.1.0.7 metric 9");  // for the time when the first one is gone
  // Setting the same gateway again must leave the spare route with metric 9 alone.
  EQUAL(TEBONetDefaultGatewaySet("10.1.0.8"), 0);
  EQUAL(Shell("ip route show default"), "default via 10.1.0.8 dev lan1 \ndefault via 10.1.0.7 dev lan1 metric 9 \n");
  Shell("ip route del default metric 9");
  // That of a dialled connection is its own.
  Shell("ip addr add 10.9.0.2 peer 10.9.0.1 dev ppp0; ip route add default via 10.9.0.1 dev ppp0 metric 3");
  EQUAL(Shell("ip route show default"), "default via 10.1.0.8 dev lan1 \n" + dialled);
  // Null takes away the route through lan1 but not the dialled one. The second call finds nothing
  // to remove and succeeds as well.
  EQUAL(TEBONetDefaultGatewaySet(nullptr), 0);
  EQUAL(TEBONetDefaultGatewaySet(nullptr), 0);
  EQUAL(Shell("ip route show default"), dialled);
  EQUAL(TEBONetDefaultGatewaySetConf("10.1.0.9"), 0);
  EQUAL(TEBONetDefaultGatewayGetConf(gateway, sizeof gateway), 0);
  EQUAL(gateway, "10.1.0.9");
  // It is the way out also without a gateway: the stored one doesn't come before it.
  Shell("ip route flush exact default; ip route add default dev ppp0 metric 3");
  EQUAL(TLIBNetIfDown("lan1"), 1);
  EQUAL(TLIBNetIfUp("lan1"), 1);
  EQUAL(Shell("ip route show default"), "default dev ppp0 scope link metric 3 linkdown \n");
  // An empty text removes the stored entry, and here nothing else is left in the file.
  EQUAL(TEBONetDefaultGatewaySetConf(""), 0);
  EQUAL(Text("/etc/sysconfig/network"), "");
}

TEST("the gateway may be the other end of a line, or stand outside of the interface's network") {
  PutHosts();
  for (const auto &[address, gateway] : {std::pair("10.5.0.3/31", "10.5.0.2"),
                                         {"10.5.0.2 peer 10.6.0.1", "10.6.0.1"},
                                         {"10.5.0.2/32 dev lan1; ip route add 10.9.0.0", "10.9.0.0"}}) {
    Shell(Format("ip addr flush dev lan1; ip addr add %s dev lan1", address));
    EQUAL(TEBONetDefaultGatewaySet(gateway), 0);
    EQUAL(Default(), Format("default via %s dev lan1 \n", gateway));
  }
}

TEST("the way out leads through the port that has a cable") {
  PutHosts();
  Shell(
      "ip -n other link add lan type bridge; ip -n other addr flush dev port; ip -n other addr add 10.1.0.9/16 dev "
      "lan; ip -n other addr add 192.0.2.1/32 dev lan; ip link add lan2 type veth peer name port2 netns other; "
      "ip -n other link set lan up; for p in port port2; do ip -n other link set $p up master lan; done");
  // Both interfaces get an address of the same network, and the bridge joins their other ends. The
  // gateway can therefore be reached through either, and only the cable decides.
  NET_CARD_INFO card = Card("10.1.0.2");
  EQUAL(TEBONetSetCard1(&card), 0);
  card = Card("10.1.0.3");
  CopyText(card.name, sizeof card.name, "lan2");
  EQUAL(TEBONetSetCard1(&card), 0);
  EQUAL(TEBONetDefaultGatewaySet("10.1.0.9"), 0);
  // Taking the far end down removes lan1's carrier. The loop waits until the kernel shows it, as
  // the next call would otherwise still see a cable.
  const std::string pull =
      "ip -n other link set port down; until ip link show lan1 | grep -q NO-CARRIER; do sleep 0.1; done";
  // The colon does nothing in a shell, so the first round runs with both cables and expects lan1.
  // The second one pulls the cable and expects lan2.
  for (const std::string &change : {std::string(":"), pull}) {
    Shell(change);
    EQUAL(TEBONetDefaultGatewaySet("10.1.0.9"), 0);
    EQUAL(Default(), Format("default via 10.1.0.9 dev %s \n", change == pull ? "lan2" : "lan1"));
    EQUAL(Shell("ping -c 1 -W 2 192.0.2.1 > /dev/null && echo reached || ip route"), "reached\n");
  }
}

TEST("the stored way out is in force with an address that follows a client without an answer") {
  PutHosts();
  NET_CARD_INFO card = Card("10.1.0.2");
  EQUAL(TEBONetSetCard1(&card), 0);
  EQUAL(TEBONetDefaultGatewaySetConf("10.1.0.9"), 0);
  EQUAL(TEBONetDefaultGatewaySet("10.1.0.9"), 0);
  // This client takes the address away and gets no new one, and the route through lan1 goes with
  // it.
  Put("/sbin/start", "#!/bin/sh\nip addr flush dev lan1\n");
  card = Card(nullptr);
  EQUAL(TEBONetSetCard1(&card), 0);
  EQUAL(Default(), "");
  // No default route is left to carry over at this point: the one expected below can come only
  // from the stored gateway.
  card = Card("10.1.0.2");
  EQUAL(TEBONetSetCard1(&card), 0);
  EQUAL(Default(), "default via 10.1.0.9 dev lan1 \n");
}

TEST("of two callers who set the way out at once the last one's is there, alone") {
  PutHosts();
  Shell("ip addr add 10.1.0.2/16 dev lan1; ip route add default via 10.1.0.9; mv /sbin/ip /sbin/ip.real");
  // The pause before "ip route append" widens the gap between the steps of a change. Two callers
  // who don't wait for each other would meet in it and leave two routes, or none.
  Put("/sbin/ip", "#!/bin/sh\n[ \"$2\" != append ] || sleep 0.5\nexec ip.real \"$@\"\n");
  Shell("chmod 755 /sbin/ip");
  const pid_t other = fork();
  if (other == 0) _exit(TEBONetDefaultGatewaySet("10.1.0.8") != 0);
  EQUAL(TEBONetDefaultGatewaySet("10.1.0.7"), 0);
  int status;
  EQUAL(waitpid(other, &status, 0), other);
  EQUAL(status, 0);
  const std::string route = Default();
  // Which caller comes last isn't fixed, so either gateway is right. The whole output is compared,
  // so a second route fails the check.
  CHECK(route == "default via 10.1.0.7 dev lan1 \n" || route == "default via 10.1.0.8 dev lan1 \n");
}

TEST("the way out that is set while an address changes stays") {
  PutHosts();
  Shell("ip addr add 10.1.0.2/16 dev lan1; ip route add default via 10.1.0.9");
  HoldUp("/sbin/ifconfig");
  const pid_t other = fork();
  const NET_CARD_INFO card = Card("10.1.0.3");
  if (other == 0) _exit(TEBONetSetCard1(&card) != 0);
  // Waits until the child is inside ifconfig, then lets it go on half a second later, from the
  // background. The gateway below is thus set while the address is being changed.
  Shell("until [ -e /tmp/reached ]; do sleep 0.05; done; (sleep 0.5; touch /tmp/go) > /dev/null 2>&1 &");
  EQUAL(TEBONetDefaultGatewaySet("10.1.0.8"), 0);
  int status;
  EQUAL(waitpid(other, &status, 0), other);
  EQUAL(status, 0);
  EQUAL(Default(), "default via 10.1.0.8 dev lan1 \n");
}

TEST("the way out that is taken away after a killed change stays away") {
  PutHosts();
  Shell("ip addr add 10.1.0.2/16 dev lan1; ip route add default via 10.1.0.9");
  HoldUp("/sbin/ifconfig");
  NET_CARD_INFO card = Card("10.1.0.3");
  const pid_t caller = fork();
  if (caller == 0) _exit(TEBONetSetCard1(&card));
  Shell("until [ -e /tmp/reached ]; do sleep 0.05; done");
  // SIGKILL can't be caught, so the caller has no chance to put the route back or to clear away
  // what it has noted of it.
  kill(caller, SIGKILL);
  EQUAL(waitpid(caller, nullptr, 0), caller);
  Put("/tmp/go", "");
  EQUAL(TEBONetDefaultGatewaySet(nullptr), 0);
  card = Card("10.1.0.4");
  EQUAL(TEBONetSetCard1(&card), 0);
  EQUAL(Default(), "");
}

TEST("an address that is fixed from now on leaves the way out, whoever sets it or is killed while the client goes") {
  PutHosts();
  Shell("ip addr add 10.1.0.50/16 dev lan1; ip route add default via 10.1.0.9; ip route add 10.7.0.0/16 via 10.1.0.9");
  Put(kLan1, "DEVICE=lan1\nONBOOT=yes\nBOOTPROTO=dhcp\n");
  // This has to come before HoldUp, which moves the script to /sbin/stop.real and puts the waiting
  // wrapper in its place.
  Put("/sbin/stop", "#!/bin/sh\nip addr flush dev lan1\n");
  HoldUp("/sbin/stop");
  const pid_t caller = fork();
  const NET_CARD_INFO card = Card("10.1.0.2");
  if (caller == 0) _exit(TEBONetSetCard1(&card));
  Shell("until [ -e /tmp/reached ]; do sleep 0.05; done");
  // As the client's script may do: nobody waits for the change.
  EQUAL(TEBONetDefaultGatewaySet("10.1.0.8"), 0);
  // The client is still being stopped here. These calls must return all the same, or the test
  // would never get to the line that creates /tmp/go.
  EQUAL(TLIBNetReInitIf("lan1"), 1);
  EQUAL(TEBONetDefaultGatewaySet(nullptr), 0);  // it goes with the address
  kill(caller, SIGKILL);
  EQUAL(waitpid(caller, nullptr, 0), caller);
  Put("/tmp/go", "");
  Shell(
      "until ip addr | grep -q 10.1.0.2/16 && ip route | grep -q 10.7 && ip route | grep -q default; do sleep 0.05; "
      "done");
  EQUAL(Address(), "10.1.0.2");
  EQUAL(Default(), "default via 10.1.0.8 dev lan1 \n");
}

TEST("an interface has its address and the way out again when the process that changes them is killed") {
  PutHosts();
  Shell("ip addr add 10.1.0.50/16 dev lan1; ip route add default via 10.1.0.9");
  const std::string config = "DEVICE=lan1\nONBOOT=yes\nBOOTPROTO=dhcp\n";
  Put(kLan1, config);
  // The fourth field of /proc/PID/stat is the parent's id. The script therefore kills not its own
  // parent but the process above that one, after the address is already gone.
  Put("/sbin/stop", "#!/bin/sh\nip addr flush dev lan1\nkill -9 $(cut -d ' ' -f 4 /proc/$PPID/stat)\n");
  // The first round asks for a fixed address, the second one for none. In both the old address,
  // route and settings have to be there again when the call returns.
  for (const char *ip : {"10.1.0.2", ""}) {
    const NET_CARD_INFO card = Card(*ip ? ip : nullptr);
    EQUAL(TEBONetSetCard1(&card), -1);
    EQUAL(Address(), "10.1.0.50");
    EQUAL(Default(), "default via 10.1.0.9 dev lan1 \n");
    EQUAL(Text(kLan1), config);
  }
}

TEST("whoever is killed before the way out is back leaves it to the next call, also of those that wait for nobody") {
  PutHosts();
  Shell("ip addr add 10.1.0.2/16 dev lan1; ip route add default via 10.1.0.9; mv /sbin/ip /sbin/ip.real");
  // With /tmp/hold present, "ip route add" writes its process id and then sleeps under the same
  // id, so that the test can kill it. The id arrives by mv, so a reader never sees half of it.
  // With /tmp/blind present, reading the routes fails, but only where the arguments end in "route
  // show": the test's own "ip route show default" still works.
  Put("/sbin/ip",
      "#!/bin/sh\ncase \"$*\" in\n"
      "  'route add'*) [ ! -e /tmp/hold ] || { echo $$ > /tmp/tool; mv /tmp/tool /tmp/hold; exec sleep 100; } ;;\n"
      "  *'route show') [ ! -e /tmp/blind ] || exit 1 ;;\nesac\nexec ip.real \"$@\"\n");
  Shell("chmod 755 /sbin/ip");
  const auto setAddress = [] {
    const uint32_t ip = htonl(0x0A010003), netmask = htonl(0xFFFF0000);
    return TLIBNetSetIfCfg("lan1", &ip, &netmask);
  };
  const auto restart = [] { return TLIBNetReInitIf("lan1"); };
  // The plus sign turns each lambda into a plain function pointer, which gives the list a single
  // type.
  for (int (*const change)() : {+setAddress, +restart}) {
    // The file starts out empty. The loop below waits for it to have content, which is the id of
    // the held tool.
    Put("/tmp/hold", "");
    const pid_t caller = fork();
    if (caller == 0) _exit(change());
    Shell("until [ -s /tmp/hold ]; do sleep 0.05; done");
    kill(caller, SIGKILL);
    EQUAL(waitpid(caller, nullptr, 0), caller);
    // The held tool outlives its caller and has to be killed on its own. Without /tmp/hold the
    // next call can add routes again.
    Shell("kill -9 $(cat /tmp/hold); rm /tmp/hold");
    // The same call again finds an interface whose default route is missing, and has to restore
    // the one that the dead caller had removed.
    EQUAL(change(), 1);
    EQUAL(Default(), "default via 10.1.0.9 dev lan1 \n");
  }
  // Routes that can't be read couldn't be given back.
  Put("/tmp/blind", "");
  const NET_CARD_INFO card = Card("10.1.0.4");
  // The refusal has to come before the first change: the address is still 10.1.0.3.
  EQUAL(TEBONetSetCard1(&card), -1);
  EQUAL(Address(), "10.1.0.3");
  EQUAL(Default(), "default via 10.1.0.9 dev lan1 \n");
}

TEST("an interface that goes down and up, or gets another address, leads where it led before") {
  PutHosts();
  EQUAL(TEBONetIPv6ConfSet(IPV6_STATIC, "lan1", "fd00:1::2", 64, "fd00:1::9"), 0);
  Shell(
      "ip addr add 10.1.0.2/16 dev lan1; ip route add default via 10.1.0.9 metric 5; ip route add 10.7.0.0/16 via "
      "10.1.0.9");
  EQUAL(TEBONetDefaultGatewaySetConf("10.1.0.8"), 0);
  // Only routes with a gateway are compared, since the subnet's own route names the address and
  // changes with it. Of the IPv6 default route the first five words count, which leaves out the
  // metric and the rest.
  const auto routes = [] {
    return Shell(
        "ip route | grep via; ip -6 addr show dev lan1 scope global | grep -o fd00:1::2/64; ip -6 route show "
        "default | cut -d' ' -f1-5");
  };
  const std::string before = routes();
  CHECK(before.ends_with("fd00:1::2/64\ndefault via fd00:1::9 dev lan1\n"));
  EQUAL(TLIBNetReInitIf("lan1"), 1);
  EQUAL(routes(), before);
  const uint32_t ip = htonl(0x0A010003), netmask = htonl(0xFFFF0000);
  EQUAL(TLIBNetSetIfCfg("lan1", &ip, &netmask), 1);
  EQUAL(Address(), "10.1.0.3");
  EQUAL(routes(), before);
  EQUAL(TLIBNetIfDown("lan1"), 1);
  EQUAL(TLIBNetIfUp("lan1"), 1);
  const std::string stored = "default via 10.1.0.8 dev lan1 \nfd00:1::2/64\ndefault via fd00:1::9 dev lan1\n";
  EQUAL(routes(), stored);
  EQUAL(TLIBNetIfDown("lan1"), 1);
  const NET_CARD_INFO card = Card("10.1.0.4");
  EQUAL(TEBONetSetCard1(&card), 0);  // an address brings it up, too
  EQUAL(routes(), stored);
  // One that had its IPv6 switched off has none again, and what others lead to stays.
  Shell("ip link add lan2 type veth peer name loose; ip link set loose up");
  Put("/etc/sysconfig/network-scripts/ifcfg-lan2", "IPV6INIT=off\n");
  EQUAL(TLIBNetIfUp("lan2"), 1);
  EQUAL(Text("/proc/sys/net/ipv6/conf/lan2/disable_ipv6"), "1\n");
  // A port of a bridge has no addresses of its own.
  Shell(
      "ip link add br1 type bridge; ip link set lan2 down master br1; echo 0 > "
      "/proc/sys/net/ipv6/conf/lan2/disable_ipv6");
  // IPv6 has just been switched on again for lan2, so a missing address below is due to the bridge
  // and not to the kernel's switch.
  Put("/etc/sysconfig/network-scripts/ifcfg-lan2", "IPV6INIT=static\nIPV6ADDR=fd00:3::2\nIPV6PREFIXLENG=64\n");
  EQUAL(TLIBNetIfUp("lan2"), 1);
  EQUAL(Shell("ip -6 addr show dev lan2 scope global"), "");
  EQUAL(Default(), "default via 10.1.0.8 dev lan1 \n");
}

TEST("a second interface of a network doesn't cut the first one off") {
  PutHosts();
  Shell(
      "ip addr add 10.1.0.2/16 dev lan1; ip link add lan2 type veth peer name loose && ip addr add 10.1.0.3/16 dev "
      "lan2 && "
      "ip link set lan2 up");
  // The second round finds the route in place. It must succeed without adding a second one, so the
  // count stays 1.
  for (int i = 0; i < 2; i++) {
    EQUAL(NetRoutetableEdit(0, "10.1.0.3", "255.255.0.0", "lan2"), 0);
    EQUAL(Shell("ping -c 1 -W 2 10.1.0.9 > /dev/null && echo reached; ip route | grep -c lan2"), "reached\n1\n");
  }
  // An address that the interface hasn't yet: its subnet stays within reach.
  EQUAL(NetRoutetableEdit(0, "10.1.0.7", "255.255.0.0", "lan1"), 0);
  EQUAL(Shell("ping -c 1 -W 2 10.1.0.9 > /dev/null && echo reached"), "reached\n");
  // No subnet's: the first would be the way out, the second another one's.
  for (const char *netmask : {"0.0.0.0", "255.0.255.0"})
    for (const int action : {0, 1}) EQUAL(NetRoutetableEdit(action, "10.1.0.2", netmask, "lan1"), -1);
  EQUAL(NetRoutetableEdit(1, "10.1.0.3", "255.255.0.0", "lan2"), 0);
  // grep prints 0 but exits with an error when nothing matches, which the last part of the command
  // covers up.
  EQUAL(Shell("ip route | grep -c lan2 || :"), "0\n");
}

TEST("an interface without a cable stands behind others, and is reached once it has one") {
  PutHosts();
  const auto reached = [] { return Shell("ping -c 1 -W 2 10.1.0.9 > /dev/null 2>&1 && echo reached || ip route"); };
  Shell(
      "ip link add lan2 type veth peer name loose; ip link set loose up; ip link set lan2 up; ip addr add 10.3.0.2/16 "
      "dev "
      "lan2; ip -n other link set port down; until ip link show lan1 | grep -q NO-CARRIER; do sleep 0.1; done");
  const NET_CARD_INFO card = Card("10.1.0.2");
  EQUAL(TEBONetSetCard1(&card), 0);
  EQUAL(TEBONetDefaultGatewaySet("10.1.0.9"), 0);
  EQUAL(NetRoutetableCheck(), 0);
  // The carrier returns without any call to the library. The routes set while the cable was
  // missing have to work by themselves.
  Shell("ip -n other link set port up; until ip link show lan1 | grep -q LOWER_UP; do sleep 0.1; done");
  EQUAL(reached(), "reached\n");
  EQUAL(Default(), "default via 10.1.0.9 dev lan1 \n");

  // The other one loses its cable, and has an address of this network.
  Put("/etc/sysconfig/network-scripts/ifcfg-lan2", "BOOTPROTO=static\nIPADDR=10.1.0.3\nNETMASK=255.255.0.0\n");
  // Of several routes to the same network with equal metric the kernel takes the first, so the
  // order in the list decides.
  const auto first = [] { return Shell("ip route show 10.1.0.0/16 | head -1 | cut -d' ' -f1-3"); };
  Shell(
      "ip link set loose down; ip addr flush dev lan2; ip route flush 10.1.0.0/16; ip addr add 10.1.0.3/16 dev lan2; "
      "ip "
      "route append 10.1.0.0/16 dev lan1 src 10.1.0.2; until ip link show lan2 | grep -q NO-CARRIER; do sleep 0.1; "
      "done");
  // The starting point is the bad order: lan2, which has no cable, stands before lan1.
  EQUAL(first(), "10.1.0.0/16 dev lan2\n");
  for (int i = 0; i < 2; i++) {
    EQUAL(NetRoutetableCheck(), 0);
    EQUAL(first(), "10.1.0.0/16 dev lan1\n");
    EQUAL(reached(), "reached\n");
  }
  // The route of lan2 has moved back and isn't dropped, so it's there when the cable returns.
  EQUAL(Shell("ip route show 10.1.0.0/16 | grep -c lan2"), "1\n");
  EQUAL(NetRoutetableHandler(1, "lan1"), 0);
  EQUAL(NetRoutetableHandler(0, "lan2"), 0);  // the cable is back
  // Only the call says that the cable is back. The far end is still down, hence the "linkdown".
  EQUAL(Shell("ip route show 10.1.0.0/16"), "10.1.0.0/16 dev lan2 scope link src 10.1.0.3 linkdown \n");
}
