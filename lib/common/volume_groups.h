#pragma once

#include <optional>
#include <string>
#include <vector>

// The paths of the volume groups that the registered storage spaces lie on; nothing when the registry can't be read.
std::optional<std::vector<std::string>> SpaceVolumeGroups();
