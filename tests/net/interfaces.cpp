/*
 * Builds real veth pairs and bridges in the kernel, then compares what the library reports with
 * the kernel's state and with the ifcfg and dhcpcd files. The steps share one set of interfaces
 * and build on each other: lan1 keeps its address throughout while its file is rewritten, and
 * renaming comes last.
 */
#include <net/if.h>
#include <tebosdk/net.h>

#include "tests/emulated.h"
#include "tests/test.h"

namespace {

// Puts the count before the names, so that one comparison covers both; a failure of -1 skips the
// loop and gives just "-1".
std::string InterfaceNames(int kind) {
  NET_INTERFACE_INFO list[NET_INTERFACES_MAX] = {};
  const int count = TLIBNetGetInterfaceInfo(list, NET_INTERFACES_MAX, kind);
  std::string names = std::to_string(count);
  for (int i = 0; i < count; i++) names += std::string(" ") + list[i].name;
  return names;
}

}  // namespace

TEST("interfaces are listed by kind, with what the kernel and their configuration say") {
  // 64 lines make 64 pairs, so 128 interfaces exist before lan1 is created.
  Shell("yes link add type veth | head -n 64 | ip -batch -");  // containers', before the machine's own
  Shell(
      "mount -t sysfs sysfs /sys && ip link add lan1 type veth peer name lan2 && ip link add lbr0 type bridge && "
      "ip link add vbr1 type bridge && ip link add lan3 type veth peer name lan4 && ip link set lan3 master lbr0 && "
      "ip address add 10.1.2.3/24 dev lan1 && for i in lan1 lan3 lbr0 vbr1; do ip link set $i up; done");
  // lan3 is up but belongs to lbr0, and lan2 and lan4 were never brought up.
  EQUAL(InterfaceNames(NET_KIND_BONDS), "2 lan1 lbr0");  // a bridge's members aren't
  EQUAL(TEBONetEnumCard(NET_KIND_ALL | NET_KIND_HA_ADDRESS), 2);
  EQUAL(InterfaceNames(NET_KIND_HEARTBEAT), "-1");
  EQUAL(TEBONetIsDevTypeMatch("lan1", NET_KIND_BONDS), 1);
  EQUAL(TEBONetIsDevTypeMatch("lan2", NET_KIND_BONDS), 0);
  EQUAL(TLIBNetInterfaceEnum(nullptr, NET_INTERFACES_MAX, 0), 3);

  Put("/etc/sysconfig/network-scripts/ifcfg-lan1", "BOOTPROTO=static\nIPADDR=10.1.2.4\nNETMASK=255.255.0.0\n");
  NET_INTERFACE_INFO info;
  NET_CARD_INFO card;
  EQUAL(TEBONetIFGetInfo("lan1", &info, &card), 1);
  EQUAL(std::string(info.ip) + "/" + info.netmask, "10.1.2.3/255.255.255.0");
  EQUAL(Format("%d %s/%s", card.isStatic, card.ip, card.netmask), "1 10.1.2.4/255.255.0.0");
  EQUAL(Format("%02x:%02x:%02x:%02x:%02x:%02x\n", info.mac[0], info.mac[1], info.mac[2], info.mac[3], info.mac[4],
               info.mac[5]),
        Shell("cat /sys/class/net/lan1/address"));
  EQUAL(TEBONetIFGetInfo("none", &info, nullptr), -1);
  EQUAL(TEBONetGetCard1(0, "10.1.2.3", &card), 1);
  EQUAL(card.name, "lan1");
  // The search goes by the address in use, so the one that stands only in the file finds nothing.
  EQUAL(TEBONetGetCard1(0, "10.1.2.4", &card), 0);
  EQUAL(TEBONetGetCard1(5, nullptr, &card), 0);

  // An address from the network, which isn't there yet; and a question that changes nothing.
  Put("/etc/sysconfig/network-scripts/ifcfg-lan1", "BOOTPROTO=dhcp\n");
  EQUAL(TEBONetIFGetIPConfig("lan1", &card), 0);
  EQUAL(card.isStatic, 0);
  Put("/etc/dhcpc/dhcpcd-lan1.info", "IPADDR=10.9.9.9\nNETMASK=255.0.0.0\n");
  // The result stays 0 as before the lease file existed; only the address in the card shows the
  // difference.
  EQUAL(TEBONetIFGetIPConfig("lan1", &card), 0);
  EQUAL(card.ip, "10.9.9.9");
  Put("/etc/sysconfig/network-scripts/ifcfg-lan1", "ONBOOT=yes\n");
  EQUAL(BlTEBOLnxIsDHCP("lan1"), 0);
  EQUAL(Text("/etc/sysconfig/network-scripts/ifcfg-lan1"), "ONBOOT=yes\n");

  char name[16];
  EQUAL(TEBONetIP2If("10.1.2.3", name, sizeof name), 1);
  EQUAL(name, "lan1");
  // Expected are 1 for lan3 as a member, 1 for lbr0 as a bridge and 0 for lan3 as a bridge.
  EQUAL(TLIBNetBridgeIfIsSlave("lan3") + TLIBNetBridgeIfIsMaster("lbr0") + TLIBNetBridgeIfIsMaster("lan3"), 2);
  EQUAL(TEBONetRenameEth("lan1", "new"), -1);
  // The name is taken; the same interface gets a free one below.
  EQUAL(TEBONetRenameEth("lan4", "lan1"), -1);
  if (IsEmulated()) return;  // the emulator passes on no such request
  EQUAL(TEBONetRenameEth("lan4", "new"), 0);
  int ethernet[3];
  EQUAL(TEBONetGetEthInfo(ethernet, "new"), 0);
  EQUAL(ethernet[2], 1500);
}
