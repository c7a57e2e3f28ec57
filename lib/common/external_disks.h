// The tables of external disks. Those in /tmp know the disks that are there, by their kernel names.
#pragma once

#include <tebosdk/external.h>

struct ExternalTables {
  const char *devices;  // the name to the device number
  const char *guids;    // the name to the disk's identifier
  const char *numbers;  // the number of the disk's shares to the identifier; it outlives a restart
  const char *usedKey;  // in kApplying: the numbers of the disks that are there
};

inline constexpr ExternalTables kUsbTables = {"/tmp/usbtab", "/tmp/usbguidtab", "/usr/tebo/etc/usbno_guid.map", "used"};
inline constexpr ExternalTables kEsataTables = {"/tmp/satatab", "/tmp/esataguidtab", "/usr/tebo/etc/esatano_guid.map",
                                                "esataused"};

// What is being done with which disk, and more.
inline constexpr char kApplying[] = "/tmp/usbdiskapplying";

inline bool IsUsbPort(int portType) { return portType == EXTERNAL_USB_DEVICE || portType == OTHER_SD_DEVICE; }
inline const ExternalTables *TablesOfPort(int portType) {
  if (IsUsbPort(portType)) return &kUsbTables;
  return portType == EXTERNAL_SATA_DEVICE ? &kEsataTables : nullptr;
}
