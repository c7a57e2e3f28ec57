#include <sys/wait.h>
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

TEST("the next disk that has a name stays known when the one before it has been pulled out") {
  Shell("mount -t tmpfs none /sys && mkdir -p /sys/bus/usb/devices /usr/tebo/bin");
  Put("/etc.defaults/teboinfo.conf", "usbportcfg=\"0x3000000\"\ninternalportcfg=\"0x1\"\n");
  Put("/tmp/usbtab", "sdy=\"/1/7\"\n");
  Put("/usr/tebo/bin/backup_local_hotpull", "#!/bin/sh\necho 'sdy=\"/1/8\"' > /tmp/usbtab\n");
  EQUAL(USBBKPHotPullOut("sdy", EXTERNAL_USB_DEVICE), 0);
  EQUAL(Text("/tmp/usbtab"), "sdy=\"/1/8\"\n");
  // Also when it comes while others deal with the tables.
  Put("/usr/tebo/bin/backup_local_hotpull", "#!/bin/sh\ntouch /tmp/begun\n");
  EQUAL(TLIBCFileLock(LOCK_USBIDMAP | TLIBC_LOCK_EXCLUSIVE, 5), 0);
  const pid_t other = fork();
  if (other == 0) _exit(USBBKPHotPullOut("sdy", EXTERNAL_USB_DEVICE) != 0);
  while (access("/tmp/begun", F_OK) != 0) usleep(1000);
  sleep(1);
  Put("/tmp/usbtab", "sdy=\"/1/9\"\n");
  TLIBCFileUnlock(LOCK_USBIDMAP);
  int status;
  EQUAL(waitpid(other, &status, 0), other);
  EQUAL(status, 0);
  EQUAL(Text("/tmp/usbtab"), "sdy=\"/1/9\"\n");
}
