#include <tebosdk/net.h>

#include "tests/test.h"

TEST("the kernel's number of ports wins over the model's") {
  EQUAL(TEBONetInternalLanNumGet(), 1);
  Put("/etc.defaults/teboinfo.conf", "maxlanport=\"2\"\n");
  EQUAL(TEBONetInternalLanNumGet(), 2);
  Shell("mount -t tmpfs kernel /proc/sys/kernel");
  Put("/proc/sys/kernel/tebo_internal_netif_num", "4\n");
  EQUAL(TEBONetInternalLanNumGet(), 4);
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
