#include <tebosdk/external.h>
#include <tebosdk/usbbkp.h>

#include "tests/faults.h"

TEST("a disk that was pulled out is forgotten, whatever interrupts") {
  Shell("mount -t tmpfs none /sys && mkdir -p /sys/bus/usb/devices");
  Put("/etc.defaults/teboinfo.conf", "usbportcfg=\"0x3000000\"\ninternalportcfg=\"0x1\"\n");
  // One that can't be unmounted stays known.
  Put("/tmp/usbtab", "sda=\"/1/1\"\n");
  EQUAL(USBBKPHotPullOut("sda", EXTERNAL_USB_DEVICE), -1);
  EQUAL(Text("/tmp/usbtab"), "sda=\"/1/1\"\n");
  const auto start = [] {
    Put("/tmp/usbtab", "sdy=\"/99/98\"\n");
    Put("/tmp/usbguidtab", "sdy=\"GUID\"\n");
  };
  start();
  for (const Fault fault : {kKilled, kRefused})
    SpoilEachWrite(
        fault, [] { return USBBKPHotPullOut("sdy", EXTERNAL_USB_DEVICE) == 0; },
        [&](bool ended, bool worked) {
          if (!ended || !worked) TEBOUSBCheckAllDevUnmount();  // as the next caller does
          EQUAL(Text("/tmp/usbtab") + Text("/tmp/usbguidtab"), "");
          start();
        },
        1);
}
