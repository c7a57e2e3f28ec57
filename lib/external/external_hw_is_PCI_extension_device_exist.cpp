/*
 * Tells whether a card from the list of extension cards sits on an extension port. The ids of each
 * PCI device are compared with the list first, and the ports are searched only for a device that
 * matches.
 */
#include "common/common.h"

#include <tebosdk/external.h>

namespace {

constexpr char kCards[] = "/etc.defaults/extensionDevices";

std::optional<unsigned> Id(const std::string &path) {
  const auto text = ReadFirstLine(path);
  if (!text) LOG(LOG_ERR, "fail to open sys file %s, errno=%d, %s", path.c_str(), errno, strerror(errno));
  return ParseNumber<unsigned>(text.value_or(""), 16);
}

bool IsKnownCard(const std::string &device, const StringList &cards) {
  const auto vendor = Id(device + "/vendor"), model = Id(device + "/device");
  // An id that can't be read must end the search here: two optionals without a value compare
  // equal, so it would match a list entry that is no number.
  if (!vendor || !model) return false;
  for (const char *card : cards) {
    StringHash ids;
    if (strcmp(card, "pci") == 0 || TLIBCFileGetSection(kCards, card, &ids.get) < 1) continue;
    if (!ids["vendor"] || !ids["device"]) continue;
    // Numbers are compared, not texts, so upper case or leading zeros in the list make no
    // difference.
    if (vendor == ParseNumber<unsigned>(ids["vendor"], 16) && model == ParseNumber<unsigned>(ids["device"], 16))
      return true;
  }
  return false;
}

}  // namespace

int TEBOHWIsPCIExtensionDeviceExist() {
  const AsRoot root;
  if (!TLIBCFileExist(kCards)) return 0;
  StringList cards;
  if (TLIBCFileEnumSection(kCards, &cards.get) < 1)
    return LOG(LOG_ERR, "fail to enum pci extension devices list from %s", kCards), 0;
  // The names found here are PCI addresses, which is what the search of the ports takes.
  const auto devices = Glob("/sys/bus/pci/devices/*");
  if (!devices || devices->empty()) return LOG(LOG_ERR, "failed to find paths in %s", "/sys/bus/pci/devices/*"), 0;
  for (const std::string &device : *devices)
    if (IsKnownCard(device, cards) && TEBOExternalHWIsDeviceOnPCIExtensionPort(BaseName(device)) == 1) return 1;
  return 0;
}
