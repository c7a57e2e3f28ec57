// The LUNs that are configured.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

struct IscsiLun {
  int number;
  std::string name, place;  // on a volume as "/volume1", or on a space
};

// Nothing, recorded, when nobody can tell.
std::optional<std::vector<IscsiLun>> ReadLuns();

// Whether any lies there.
std::optional<bool> HasLuns(std::string_view place);
