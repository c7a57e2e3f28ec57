/*
 * Searches the sysfs folders of the extension slots for a PCI device. Each slot is searched in
 * depth, because a device behind a bridge has its folder inside that of the bridge. A machine
 * without the file of slots gets 0, one whose file names none gets -1.
 */
#include "common/common.h"

#include <tebosdk/external.h>

constexpr char kSlots[] = "/etc.defaults/extensionPorts";

// Looks below a PCI device for one whose name begins like this.
static bool PciTreeFind(std::string_view name, const std::string &folder) {
  // The colon picks out entries named by a PCI address, such as "0000:02:00.0". When Glob gives
  // nothing, this branch ends.
  for (const std::string &path : Glob(folder + "/*:*").value_or(std::vector<std::string>())) {
    struct stat status;
    // lstat doesn't follow symbolic links, so the recursion enters real folders only and can't be
    // led in a circle.
    if (lstat(path.c_str(), &status) != 0)
      LOG(LOG_ERR, "failed to get file %s state", path.c_str());
    else if (S_ISDIR(status.st_mode) && (std::string_view(BaseName(path)).starts_with(name) || PciTreeFind(name, path)))
      return true;
  }
  return false;
}

int TEBOExternalHWIsDeviceOnPCIExtensionPort(const char *name) {
  const AsRoot root;
  if (INVALID(!name)) return -1;
  if (!TLIBCFileExist(kSlots)) return 0;
  StringHash slots;
  StringList keys;
  if (TLIBCFileGetSection(kSlots, "pci", &slots.get) < 1)
    return FAIL(kErrSectionAbsent, "fail to get all pci device Ids from %s", kSlots);
  if (TLIBCSzHashEnumKey(slots.get, &keys.get) < 1) return FAIL(kErrSectionAbsent, "fail to enum all pci device ports");
  for (const char *key : keys)
    if (PciTreeFind(name, Format("/sys/bus/pci/devices/%s", slots[key]))) return 1;
  return 0;
}
