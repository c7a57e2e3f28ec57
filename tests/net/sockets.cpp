/*
 * Checks name lookup, ports in use, connection attempts, interface settings and the machine's
 * role. The cases use real listeners on the loopback address, a veth pair and settings files, with
 * a script in the place of dhcpcd that records how it was called. Lists from the library are
 * allocated by the test, passed by address and freed by it.
 */
#include <arpa/inet.h>
#include <signal.h>
#include <sys/time.h>
#include <tebosdk/net.h>

#include "tests/test.h"

namespace {

// A null list gives an empty text.
std::string Joined(PTLIBSZLIST list) {
  std::string text;
  for (int i = 0; list && i < list->count; i++) text.append(i ? "," : "").append(list->items[i]);
  return text;
}

}  // namespace

TEST("other machines are found by name, and what is open here by port") {
  Put("/etc/hosts", "10.0.0.7 box\n10.0.0.8 box\nfd00::7 box\n127.0.0.1 localhost\n");
  NET_LOOKUP_ADDR found[2];
  // The name has three addresses and there is room for two. With 1 at the end the answer is the
  // full number, with 0 below it is the two that fit.
  EQUAL(TEBONetLookupIP("box", found, 2, 1), 3);
  EQUAL(TEBONetLookupIPWithPort("box", 80, found, 2, 0), 2);
  CHECK(std::string(found[0].address).ends_with("7") && (found[0].family == 2 || found[0].family == 10));
  // A name that begins with a dash is looked up like others and not found.
  EQUAL(TEBONetLookupIP("-h", nullptr, 0, 1), 0);

  Shell("(nc -lk 127.0.0.1 7000 > /dev/null 2>&1 &); until ss -tln | grep -q 7000; do sleep 0.1; done");
  EQUAL(TEBONetIsPortRangeUsed(6990, 7010, 1), 1);
  EQUAL(TEBONetIsPortRangeUsed(7001, 7010, 1), 0);
  // The listener is a TCP one, which 1 finds and 2 doesn't.
  EQUAL(TEBONetIsPortRangeUsed(7000, 7000, 2), 0);
  // The count goes in as the room in the array and comes back as the number of ports found.
  int ports[2], count = 2;
  EQUAL(TEBONetGetPortUsedInRange(ports, &count, 7000, 7000, 1), 0);
  EQUAL(count, 1);
  EQUAL(BlTLIBIsConnected("localhost", 7000, 5), 1);
  EQUAL(BlTLIBIsConnected("127.0.0.1", 7001, 5), 0);
  Shell(
      "(sleep 100 | nc -p 6000 127.0.0.1 7000 > /dev/null 2>&1 &); until ss -tn state established | grep -q :7000; do "
      "sleep "
      "0.1; done");
  EQUAL(TEBONetIsPortRangeUsed(6000, 6000, 1), 1);  // a connection leaves from it
  PTLIBSZLIST peers = TLIBCSzListAlloc(4);
  EQUAL(TEBONetGetTCPConByPort(&peers, 7000, 1, 1), 0);
  EQUAL(Joined(peers), "127.0.0.1");
  TLIBCSzListFree(peers);
}

TEST("a machine that doesn't answer is waited for as long as is said, whatever signals the caller gets") {
  const Fd listening(socket(AF_INET, SOCK_STREAM, 0));
  sockaddr_in address = {AF_INET, htons(7002), {htonl(INADDR_LOOPBACK)}, {}};
  CHECK(bind(listening.Get(), reinterpret_cast<const sockaddr *>(&address), sizeof address) == 0);
  // With a backlog of 0 Linux keeps one connection waiting and drops further attempts, so the next
  // caller gets neither a connection nor a refusal.
  CHECK(listen(listening.Get(), 0) == 0);
  const Fd first(socket(AF_INET, SOCK_STREAM, 0));  // it takes no second one
  CHECK(connect(first.Get(), reinterpret_cast<const sockaddr *>(&address), sizeof address) == 0);
  // The signal needs a handler, if an empty one, because an ignored signal interrupts no call.
  signal(SIGALRM, [](int) {});
  const itimerval often = {{0, 50'000}, {0, 50'000}};
  setitimer(ITIMER_REAL, &often, nullptr);
  const time_t start = time(nullptr);
  EQUAL(BlTLIBIsConnected("127.0.0.1", 7002, 2), 0);
  const time_t seconds = time(nullptr) - start;
  // A wait that ends at the first signal, after 50 ms, falls below the lower bound. One that
  // starts anew with each signal goes beyond the upper one.
  CHECK(seconds >= 1 && seconds < 20);
}

TEST("an interface's frames, flags, counters and trial leases") {
  Shell(
      "mount -t sysfs sysfs /sys; ip link add lan1 type veth peer name lan2; ip link set lan2 up; mkdir -p /etc/dhcpc");
  Put("/etc/teboinfo.conf", "");
  char mtu[8];
  EQUAL(TEBOConfGetMTUValue("lan1", mtu, sizeof mtu), 0);
  EQUAL(mtu, "1500");
  EQUAL(TEBOConfSetMTUValue("9000", "lan1"), 0);
  // Written as it is, this value would close the quotes and add a line x="1" to the settings.
  EQUAL(TEBOConfSetMTUValue("9000\"\nx=\"1", "lan1"), -1);
  EQUAL(Text("/etc/teboinfo.conf"), "lan1_mtu=\"9000\"\n");
  EQUAL(TEBONetSetMTUEth("1400", "lan1"), 0);
  EQUAL(TEBOGetMTUSetting("lan1"), 1400);
  EQUAL(TEBOGetMTUSetting("none"), 0);

  EQUAL(TLIBNetReInitIf("lan1"), 1);
  EQUAL(TEBONetIsIFUp("lan1"), 1);
  const uint32_t ip = htonl(0x0A010203), netmask = htonl(0xFFFF0000);
  EQUAL(TLIBNetSetIfCfg("lan1", &ip, &netmask), 1);
  EQUAL(Shell("ip -4 -o addr show dev lan1 | grep -o '10.1.2.3/16'"), "10.1.2.3/16\n");
  EQUAL(TLIBNetIfDown("lan1"), 1);
  EQUAL(TEBONetIsIFUp("lan1"), 0);
  EQUAL(TLIBNetIfUp("none"), 0);
  NET_STAT_INFO stats[8];
  EQUAL(TLIBNetStatGetAll(stats, 8), 3);
  EQUAL(Format("%s %s %s", stats[0].name, stats[1].name, stats[2].name), "lan1 lan2 lo");

  Put("/etc/dhcpc/dhcpcd-lan1.option", "OPT_OPTION=\"-h nas $(id)\"\n");
  // The second argument is the interface after -T, which names the file with the lease.
  Put("/sbin/dhcpcd",
      "#!/bin/sh\necho \"$@\" > /tmp/asked\nprintf 'IPADDR=10.1.0.50\\nNETMASK=255.255.0.0\\n' > "
      "/etc/dhcpc/dhcpcd-$2.info\n");
  Shell("chmod 755 /sbin/dhcpcd");
  NET_CARD_INFO card = {};
  CopyText(card.name, sizeof card.name, "lan1");
  EQUAL(TEBOIGetDHCPTestNetInfo(&card), 0);
  EQUAL(Format("%s/%s", card.ip, card.netmask), "10.1.0.50/255.255.0.0");
  // The $(id) arrives as text: no shell has run it on the way.
  EQUAL(Text("/tmp/asked"), "-T lan1 -t 30 -h nas $(id)\n");
}

TEST("this machine's role names its interface") {
  TOPOLOGY_INFO topology = {};
  Put("/etc/teboinfo.conf", "net_topology=\"Router\"\n");
  EQUAL(TLIBNetTopologyGet(&topology), 0);
  EQUAL(topology.name, "");
  Put("/etc/teboinfo.conf", "support_net_topology=\"yes\"\nnet_topology=\"Router\"\n");
  EQUAL(TLIBNetTopologyGet(nullptr), 3);
  // The id in the structure chooses the role here: 2 is answered although the settings name the
  // one with id 3.
  topology.id = 2;
  EQUAL(TLIBNetTopologyGet(&topology), 2);
  EQUAL(topology.interface, "br0");
  topology.id = 5;
  EQUAL(TLIBNetTopologyGet(&topology), -1);
  Put("/etc.defaults/teboinfo.conf", "local_lan=\"eth0 eth1\"\n");
  PTLIBSZLIST names = TLIBCSzListAlloc(2);
  EQUAL(TLIBNetGetLocalLanConfig(&names), 2);
  EQUAL(Joined(names), "eth0,eth1");
  TLIBCSzListFree(names);
}
