#include <tebosdk/external.h>

#include "tests/test.h"

// A network card below a bridge in the slot 0000:00:03.0.
static void PutCard() {
  Put("/etc.defaults/extensionPorts", "[pci]\n\tpci1=0000:00:03.0\n");
  Put("/etc.defaults/extensionDevices",
      "[pci]\n\tvendor=0x8086\n\tdevice=0x1533\n[card]\n\tvendor=0x8086\n\tdevice=0x1528\n");
  Shell("mount -t tmpfs pci /sys/bus/pci && mount -t tmpfs net /sys/class/net");
  const std::string card = "/sys/bus/pci/devices/0000:00:03.0/0000:01:00.0/0000:02:00.0";
  Put(card + "/vendor", "0x8086\n");
  Put(card + "/device", "0x1528\n");
  Shell("mkdir /sys/class/net/eth9 && ln -s " + card + " /sys/class/net/eth9/device");
}

TEST("a card is found at any depth below its slot") {
  PutCard();
  EQUAL(TEBOExternalHWIsDeviceOnPCIExtensionPort("0000:02:00"), 1);
  EQUAL(TEBOExternalHWIsDeviceOnPCIExtensionPort("0000:07:00"), 0);
}

TEST("only a known card in a slot is an extension") {
  PutCard();
  EQUAL(TEBOHWIsPCIExtensionDeviceExist(), 0);  // the card is not among the bus's devices yet
  Shell("cp -r /sys/bus/pci/devices/0000:00:03.0/0000:01:00.0/0000:02:00.0 /sys/bus/pci/devices/");
  EQUAL(TEBOHWIsPCIExtensionDeviceExist(), 1);
  Put("/etc.defaults/extensionDevices", "[pci]\n\tvendor=0x8086\n\tdevice=0x1528\n");
  EQUAL(TEBOHWIsPCIExtensionDeviceExist(), 0);
}

TEST("a network interface names its card") {
  PutCard();
  char name[32];
  EQUAL(TEBOExternalHWFindNICPCIName("eth9", name, sizeof name), 0);
  EQUAL(name, "0000:02:00.0");
  EQUAL(TEBOExternalHWFindNICPCIName("eth8", name, sizeof name), -1);
}
