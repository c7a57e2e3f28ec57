/*
 * Collects the quoted path from each line that, once trimmed, starts with the lvm element; other
 * lines are skipped.
 */
#include "common/common.h"

#include "common/volume_groups.h"

std::optional<std::vector<std::string>> SpaceVolumeGroups() {
  constexpr char kMapping[] = "/tmp/space/space_mapping.xml", kGroup[] = "<lvm path=\"";  // an element on each line
  const auto text = ReadFile(kMapping);
  // A missing file means no groups, an empty list; other errors give nothing.
  if (!text && errno != ENOENT) return RECORD(kErrRead), std::nullopt;
  std::vector<std::string> groups;
  if (!text) return groups;
  for (std::string_view line : Split(*text, "\n")) {
    line = Trim(line);
    if (line.starts_with(kGroup))
      groups.emplace_back(line.substr(strlen(kGroup), line.find('"', strlen(kGroup)) - strlen(kGroup)));
  }
  return groups;
}
