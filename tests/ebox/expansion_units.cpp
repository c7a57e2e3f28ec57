#include "tests/ebox/expansion_units.h"

#include "tests/machine/bios_device.h"
#include "tests/test.h"

void PutExpansionPorts() {
  StartBiosDevice();
  PutBiosAnswer(41, int32_t{1});  // the hardware kind: one with expansion ports
  Shell("mount -t tmpfs hosts /sys/class/scsi_host");
}

void PutChip(int host, const std::string &disks, const std::string &keys) {
  const std::string folder = Format("/sys/class/scsi_host/host%d/", host);
  Put(folder + "tebo_pm_info",
      keys + "vendorid=\"Tebomark\"\nerror_handle=\"no\"\ntebo_device_list=\"" + disks + "\"\n");
  // Commands are written over the blanks; every register answers the same: nothing in it says "off" in either family.
  Put(folder + "tebo_pm_gpio", "          \ngpio=\"0x20\"\n");
}
