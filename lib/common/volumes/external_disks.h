// The tables of external disks. Those in /tmp know the disks that are there, by their kernel names.
#pragma once

#include <tebosdk/external.h>

#include <optional>
#include <string_view>

#include "base/system.h"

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
// Its keys for the disk and the memory card that the button at the front copies.
inline constexpr const char *kCopySources[] = {"usbcopydev", "sdcopydev"};

inline bool IsUsbPort(int portType) { return portType == EXTERNAL_USB_DEVICE || portType == OTHER_SD_DEVICE; }
inline const ExternalTables *TablesOfPort(int portType) {
  if (IsUsbPort(portType)) return &kUsbTables;
  return portType == EXTERNAL_SATA_DEVICE ? &kEsataTables : nullptr;
}

// The partition that a device path has on a disk, 0 for the whole disk; nothing when it is on another one: "/dev/sda" also
// begins "/dev/sdaa1".
inline std::optional<int> PartitionOnDisk(std::string_view device, std::string_view disk) {
  if (!device.starts_with("/dev/") || !device.substr(5).starts_with(disk)) return std::nullopt;
  const std::string_view number = device.substr(5 + disk.size());
  if (number.empty()) return 0;
  return number[0] >= '1' && number[0] <= '9' ? ParseNumber(number) : std::nullopt;
}
