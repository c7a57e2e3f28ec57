/*
 * Checks how the network calls of tebosdk combine settings files, kernel values and a card's
 * driver. Each case writes the files that a call reads, makes the call and compares the answer. A
 * later Put replaces what an earlier one wrote, so the order of steps within a case matters.
 */
#include <linux/ethtool.h>
#include <linux/sockios.h>
#include <net/if.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <tebosdk/net.h>

#include "tests/test.h"

TEST("the kernel's number of ports wins over the model's") {
  EQUAL(TEBONetInternalLanNumGet(), 1);
  Put("/etc.defaults/teboinfo.conf", "maxlanport=\"2\"\n");
  EQUAL(TEBONetInternalLanNumGet(), 2);
  // The tmpfs covers the real directory, so a plain file can play the kernel's value.
  Shell("mount -t tmpfs kernel /proc/sys/kernel");
  Put("/proc/sys/kernel/tebo_internal_netif_num", "4\n");
  EQUAL(TEBONetInternalLanNumGet(), 4);
  // Zero counts as no answer: the model's 2 is in force again.
  Put("/proc/sys/kernel/tebo_internal_netif_num", "0\n");
  EQUAL(TEBONetInternalLanNumGet(), 2);
}

TEST("a packet may wake the machine where model and settings say so") {
  Put("/etc/teboinfo.conf", "eth0_wol_options=\"g\"\neth1_wol_options=\"d\"\n");
  EQUAL(TEBONetWOLIsEnabled("eth0"), 0);
  Put("/etc.defaults/teboinfo.conf", "support_wol=\"yes\"\n");
  EQUAL(TEBONetWOLIsEnabled("eth0"), 1);
  EQUAL(TEBONetWOLIsEnabled("eth1"), 0);
  EQUAL(TEBONetWOLIsEnabled("eth2"), 0);
}

TEST("interfaces that keep their local address are all remembered, also when they are set at once") {
  Shell("mkdir -p /usr/tebo/etc");
  constexpr int kCount = 12;
  // Each child exits with 1 if its call fails. An update lost between the twelve writers shows in
  // the last loop.
  for (int i = 0; i < kCount; i++)
    if (fork() == 0) _exit(TEBONetIpv6SetPersistedLinkLocal(Format("port%d", i).c_str(), 1) < 0);
  for (int i = 0, status; i < kCount; i++) CHECK(wait(&status) > 0 && status == 0);
  for (int i = 0; i < kCount; i++) EQUAL(TEBONetIpv6IsPersistedLinkLocal(Format("port%d", i).c_str()), 1);
}

KERNEL_TEST("a card's driver is told which packets wake the machine") {
  // The card is the emulated machine's own.
  const Fd network = Open("/run/machine-net", O_RDONLY);
  CHECK(setns(network.Get(), CLONE_NEWNET) == 0);
  Shell("modprobe 8139cp; udevadm settle; touch /tmp/panel; mount --bind /tmp/panel /dev/ttyS1");
  const std::string card(Trim(Shell("basename /sys/bus/pci/drivers/8139cp/*/net/*")));
  Put("/etc.defaults/teboinfo.conf", "support_wol=\"yes\"\nwol_enabled_options=\"pumbg\"\n");
  Put("/etc/teboinfo.conf", "");
  // Asks the driver itself, so the library's own answer isn't taken as proof.
  const auto told = [&card] {
    const Fd socket(::socket(AF_INET, SOCK_DGRAM, 0));
    ethtool_wolinfo answer = {};
    answer.cmd = ETHTOOL_GWOL;
    ifreq request = {};
    CopyText(request.ifr_name, sizeof request.ifr_name, card);
    request.ifr_data = reinterpret_cast<char *>(&answer);
    CHECK(ioctl(socket.Get(), SIOCETHTOOL, &request) == 0);
    return answer.wolopts;
  };
  EQUAL(TEBONetWOLEnable(card.c_str(), 1), 0);
  // The letters p, u, m, b and g give these five bits in this order.
  EQUAL(told(), WAKE_PHY | WAKE_UCAST | WAKE_MCAST | WAKE_BCAST | WAKE_MAGIC);
  EQUAL(Text("/tmp/panel"), "l\n");
  EQUAL(TEBONetWOLIsEnabled(card.c_str()), 1);
  Put("/etc.defaults/teboinfo.conf", "support_wol=\"yes\"\nwol_enabled_options=\"px\"\n");
  EQUAL(TEBONetWOLEnable(card.c_str(), 1), -1);  // no such packet
  // Switching off works although the options still hold the unknown x.
  EQUAL(TEBONetWOLEnable(card.c_str(), 0), 0);
  EQUAL(told(), 0);
  EQUAL(Text("/tmp/panel"), "k\n");
  EQUAL(TEBONetWOLIsEnabled(card.c_str()), 0);
}
