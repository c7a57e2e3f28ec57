// Numbers in names.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/system.h"

// The number of a name such as "vg3" or "/dev/md2". Only what this system would write itself counts: "vg03" is another
// group, and somebody else's.
inline std::optional<int> NumberAfter(std::string_view prefix, std::string_view name) {
  if (!name.starts_with(prefix)) return std::nullopt;
  name.remove_prefix(prefix.size());
  const auto number = ParseNumber(name);
  return number && *number >= 0 && std::to_string(*number) == name ? number : std::nullopt;
}
