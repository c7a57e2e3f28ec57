// The LUNs that are configured.
#pragma once

#include <optional>
#include <string_view>

// Whether any LUN lies there: on a volume as "/volume1", or on a space. Nothing, recorded, when nobody can tell.
std::optional<bool> HasLuns(std::string_view place);
