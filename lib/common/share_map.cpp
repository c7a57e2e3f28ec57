/*
 * Looks a share up in a map file by its section, following references from one section to the
 * next.
 */
#include "common/share_map.h"

#include "common/common.h"

std::optional<MappedShare> FindMappedShare(const std::string &key) {
  constexpr char kMap[] = "/usr/tebo/etc/share_right.map";
  if (access(kMap, F_OK) != 0) return std::nullopt;
  const KeepRecord keep;
  std::string section = key;
  // The limit ends the search when sections name each other in a circle.
  for (int steps = 0; steps < 8; steps++) {  // one section may only name another
    StringHash keys;
    if (!keys || TLIBCFileGetSection(kMap, section.c_str(), &keys.get) <= 0) return std::nullopt;
    if (const char *other = keys["guid"]) {
      section = other;
      continue;
    }
    const char *name = keys["display name"], *path = keys["path"];
    // Without a name there is no share; a missing path is only left empty.
    return name && *name ? std::optional(MappedShare{name, path ? path : ""}) : std::nullopt;
  }
  return std::nullopt;
}
