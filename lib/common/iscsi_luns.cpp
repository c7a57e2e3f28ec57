/*
 * Reads the configured LUNs, one from each section of the settings file, and tells whether any
 * lies at a given place. HasLuns reads the file anew at each call and passes a failure on as
 * nothing, not as false.
 */
#include "common/iscsi_luns.h"

#include "common/common.h"

std::optional<std::vector<IscsiLun>> ReadLuns() {
  constexpr char kLuns[] = "/usr/tebo/etc/iscsi_lun.conf";
  std::vector<IscsiLun> luns;
  // A missing file gives an empty list, which callers can tell from a failure.
  if (access(kLuns, F_OK) != 0 && errno == ENOENT) return luns;
  StringList sections;
  if (!sections || TLIBCFileEnumSection(kLuns, &sections.get) < 0) return RECORD(kErrRead), std::nullopt;
  for (const char *section : sections) {
    StringHash keys;
    if (!keys || TLIBCFileGetSection(kLuns, section, &keys.get) < 0) return RECORD(kErrRead), std::nullopt;
    const auto text = [&keys](const char *key) { return std::string(keys[key] ? keys[key] : ""); };
    luns.push_back({ParseNumber(text("lid")).value_or(0), text("name"), text("rootpath")});
  }
  return luns;
}

std::optional<bool> HasLuns(std::string_view place) {
  const auto luns = ReadLuns();
  if (!luns) return std::nullopt;
  return std::any_of(luns->begin(), luns->end(), [place](const IscsiLun &lun) { return lun.place == place; });
}
