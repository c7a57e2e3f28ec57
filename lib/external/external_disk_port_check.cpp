#include "common/common.h"

#include <tebosdk/disk.h>
#include <tebosdk/external.h>

#include "external/external_internal.h"

namespace {

DISK_PORT_TYPE ClassifyEsata(const std::string &name) {
  const KeepRecord keep;  // a machine without expansion units is no failure
  char units[1024];
  return TEBOEnumAllEUnitsDisks(0, units, sizeof units) == 0 && strstr(units, name.c_str()) ? EUNIT_DEVICE
                                                                                            : EXTERNAL_SATA_DEVICE;
}

DISK_PORT_TYPE Classify(const std::string &name) {
  const PortBitmaps &ports = ReadPortBitmaps();
  if (!ports.known) return FAIL(kErrRead, "Get %s key from %s Error", "usbportcfg", kDefaults), UNKNOWN_DEVICE;
  if (name.starts_with("isd")) return ISD_DEVICE;
  const char letter = name.starts_with("sd") ? name.c_str()[2] : '\0';
  if (letter < 'a' || letter > 'z') {
    LOG(LOG_DEBUG, "expected sdx or /dev/sdx, not %s, not match any port type", name.c_str());
    return UNKNOWN_DEVICE;
  }
  const uint64_t disk = uint64_t{1} << (letter - 'a');
  if (ports.esata & disk) return ClassifyEsata(name);
  if (ports.internal & disk) return INTERNAL_DEVICE;
  if (ports.usb & disk) return EXTERNAL_USB_DEVICE;
  if (ports.cache & disk) return CACHE_DEVICE;
  return OTHER_SD_DEVICE;
}

}  // namespace

DISK_PORT_TYPE TEBODiskPortCheck(const char *path) {
  const AsRoot root;
  if (!path) return FAIL(kErrBadParameter, "device path should not be NULL"), UNKNOWN_DEVICE;
  char disk[32];
  if (DiskPartitionNumRemove(path, disk, sizeof disk) < 0) return UNKNOWN_DEVICE;
  const char *folder = strstr(disk, "/dev/");
  const std::string name = folder ? folder + strlen("/dev/") : disk;
  return name.starts_with("teboboot") ? BOOT_DEVICE : Classify(name);
}
