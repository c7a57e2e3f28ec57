/*
 * Lists and names external devices through the library, locks them for sharing and compares the
 * result with tables that the cases write themselves: /tmp/usbtab and /tmp/satatab for what is
 * plugged in, usb.map for names and usbdev.conf for shared devices. A script in place of
 * bind_driver records what it was asked to do. The last case needs a real kernel, as it compares
 * the library's list with sysfs.
 */
#include <tebosdk/sata.h>
#include <tebosdk/usb.h>

#include "tests/machine/disks.h"
#include "tests/meanwhile.h"
#include "tests/test.h"

namespace {

// Asks for the size first, then checks that one byte less is refused, and only then fetches the
// names. The result joins them with blanks in the order of the table.
std::string Names(int kinds) {
  int needed;
  const int count = TEBOUSBDevEnum(kinds, nullptr, 0, &needed);
  std::vector<char *> area(static_cast<size_t>(needed) / sizeof(char *) + 1);
  // Skipped for an empty list, whose size less one would be negative.
  if (needed > 0) EQUAL(TEBOUSBDevEnum(kinds, area.data(), needed - 1, &needed), -1);
  EQUAL(TEBOUSBDevEnum(kinds, area.data(), needed, &needed), count);
  std::string names;
  for (int i = 0; i < count; i++) names.append(names.empty() ? "" : " ").append(area[i]);
  return names;
}

}  // namespace

TEST("external devices are listed by what they are") {
  Put("/tmp/usbtab", "lp0=\"a/1/2\"\nusbx=\"a/1/3\"\nip1=\"a/1/4\"\nx=\"\"\nsdzz=\"a/1/5\"\n");
  // usbx gets a device file and sdzz none, which is what tells a disk from an empty slot.
  Put("/dev/usbx", "");
  Put("/dev/sdy", "");
  EQUAL(Names(USB_KIND_DISK), "usbx");  // sdzz is a slot without a card
  EQUAL(Names(USB_KIND_DISK | USB_KIND_PRINTER), "lp0 usbx");
  EQUAL(Names(USB_KIND_IP), "ip1");
  EQUAL(Names(USB_KIND_ESATA), "");
  EQUAL(TEBOSATADevEnum(), 0);
  // An entry whose device file is missing does not count; sdy, created above, does.
  Put("/tmp/satatab", "s=\"\"\n");
  EQUAL(TEBOSATADevEnum(), 0);
  Put("/tmp/satatab", "sdy=\"\"\n");
  EQUAL(TEBOSATADevEnum(), 1);
  EQUAL(Names(USB_KIND_ESATA), "sdy");
  int needed;
  // A number that stands for no kind is an error, not an empty list.
  EQUAL(TEBOUSBDevEnum(1, nullptr, 0, &needed), -1);
}

TEST("vendors and products have names") {
  // The indentation carries the meaning: none for a vendor, one tab for a product, two for an
  // interface. Product 0003 stands under both vendors, so a search must not run on into the next
  // vendor's block.
  Put("/usr/tebo/etc.defaults/usb.map",
      "# comment\n0001  First\n\t0002  Its second\n\t\t01  an interface\n\t0003  Its third\n00AB  Next\n\t0003  "
      "Other\n");
  // Product 9 is missing under both vendors, but the result is 0 for vendor 1, whose block another
  // vendor follows, and -1 for 0xAB, whose block ends the table. 0x1D6B, the vendor of the
  // kernel's own root hubs, succeeds without any names.
  const struct {
    int vendor, product, result;
    const char *names;
  } cases[] = {{1, 3, 0, "First|Its third"}, {1, 9, 0, "First|"}, {0xAB, 3, 0, "Next|Other"},
               {0xAB, 9, -1, "Next|"},       {5, 3, -1, "|"},     {0x1D6B, 2, 0, "|"}};
  for (const auto &each : cases) {
    char vendor[32], product[32];
    EQUAL(TEBOUSBIDevLookup(each.vendor, vendor, sizeof vendor, each.product, product, sizeof product), each.result);
    EQUAL(Format("%s|%s", vendor, product), each.names);
  }
}

TEST("a device that is shared over the network is one program's at a time") {
  Put("/usr/tebo/sbin/bind_driver", "#!/bin/sh\necho \"$@\" >> /tmp/asked\n");
  Shell("chmod 755 /usr/tebo/sbin/bind_driver");
  const int pid = getpid();
  EQUAL(TEBOUSBUsbipApLockGet("1-1", "backup"), 0);
  Put("/tmp/usbip_1-1", Format("LOCK=\"copy(99999)\"\nQUEUE=\"backup(%d)\"\n", pid));
  // Another program holds the device and this one is queued, which gives 1; as holder it gets 2.
  // Releasing gives 1 only to the holder.
  EQUAL(TEBOUSBUsbipApLockGet("1-1", "backup"), 1);
  EQUAL(TEBOUSBUsbipApLockRelease("1-1", "backup"), 0);
  Put("/tmp/usbip_1-1", Format("LOCK=\"backup(%d)\"\n", pid));
  EQUAL(TEBOUSBUsbipApLockGet("1-1", "backup"), 2);
  EQUAL(TEBOUSBUsbipApLockRelease("1-1", "backup"), 1);
  EQUAL(TEBOUSBUsbipEject("lp0"), 0);
  // Three requests for the lock led to a single call with -1, so a program that is already queued
  // or holding does not ask again.
  EQUAL(Text("/tmp/asked"), Format("-p 1-1 -1 %d -n backup\n-p 1-1 -0 %d -n backup\n-z lp0\n", pid, pid));
  char holder[32];
  EQUAL(TEBOUSBUsbipGetLockStatus("1-2", holder, sizeof holder), 0);
  EQUAL(holder, "Free");
  // The name becomes part of a file's path, so one with slashes is refused.
  EQUAL(TEBOUSBUsbipGetLockStatus("../etc/x", holder, sizeof holder), -1);

  Put("/usr/tebo/etc/usbdev.conf",
      "[one]\n\tinterface_number = 1\n\tinterface_0 = a\n\tkept = b\n[two]\n\tstatus = c\n");
  EQUAL(TEBOUSBUsbipConfigClear("one"), 0);
  char value[8];
  EQUAL(TLIBCFileGetSectionValue("/usr/tebo/etc/usbdev.conf", "one", "interface_0", value, sizeof value), 0);
  EQUAL(value, "");
  TLIBCFileGetSectionValue("/usr/tebo/etc/usbdev.conf", "one", "kept", value, sizeof value);
  EQUAL(value, "b");
  TLIBCFileGetSectionValue("/usr/tebo/etc/usbdev.conf", "two", "status", value, sizeof value);
  EQUAL(value, "c");

  // Clearing and setting change the same section of one file. If either wrote back an older copy,
  // the number just stored would be lost and the comparison below would fail.
  const Meanwhile others([] { TEBOUSBUsbipConfigClear("one"); });
  for (int i = 0; i < 40; i++) {
    const std::string kept = std::to_string(i);
    CHECK(TLIBCFileSetSectionValue("/usr/tebo/etc/usbdev.conf", "one", "kept", kept.c_str(), "\t%s = %s\n") >= 0);
    usleep(2000);
    TLIBCFileGetSectionValue("/usr/tebo/etc/usbdev.conf", "one", "kept", value, sizeof value);
    EQUAL(value, kept);
  }
}

KERNEL_TEST("the kernel's USB devices are described") {
  PrepareDisks();
  // Climbs from the SCSI device over its target, its host and the USB interface to the USB device,
  // which has the numbers and ids.
  const std::string device = Shell("readlink -f /sys/block/sdh/device/../../../.. | tr -d '\\n'");
  const std::string number(Trim(Shell(Format("cd %s; echo $(cat busnum)/$(cat devnum)", device.c_str()))));
  Put("/tmp/usbtab", Format("sdh=\"x/%s\"\n", number.c_str()));
  const std::string vendor(Trim(Text(device + "/idVendor"))), product(Trim(Text(device + "/idProduct")));
  // The map is built from the ids that the kernel reports, so the names match whichever stick is
  // emulated.
  Put("/usr/tebo/etc.defaults/usb.map", Format("%s  Tebomark\n\t%s  Stick\n", vendor.c_str(), product.c_str()));
  USB_DEV_INFO *list;
  const int count = TEBOUSBDevListGetInfo(&list);
  // The list has one entry for each interface, not for each device; in sysfs the names of
  // interfaces are those with a colon.
  EQUAL(std::to_string(count) + "\n", Shell("ls -d /sys/bus/usb/devices/*:* | wc -l"));
  int disks = 0;
  for (int i = 0; i < count; i++) {
    // Class 8 is USB mass storage.
    if (list[i].deviceClass != 8) continue;
    disks++;
    EQUAL(list[i].kind, USB_KIND_DISK | USB_KIND_NAMED);
    EQUAL(list[i].manufacturer, "Tebomark");
    EQUAL(list[i].product, "Stick");
    EQUAL(list[i].driver, "usb-storage");
    char id[128];
    EQUAL(TEBOUSBGetDeviceId(("/proc/" + number).c_str(), id, sizeof id), 0);
    EQUAL(id, Format("%s:%s:%s", vendor.c_str(), product.c_str(), list[i].serial));
  }
  EQUAL(disks, 1);
  free(list);
}
