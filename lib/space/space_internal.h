#pragma once

#include <tebosdk/space.h>

#include <optional>
#include <string>
#include <vector>

#include "common/owned.h"

using PartitionList = Owned<SPACE_PARTITION_LIST, TEBOSpacePartitionListFree>;

// The paths of the volume groups that the registered storage spaces lie on; nothing when the registry can't be read.
std::optional<std::vector<std::string>> SpaceVolumeGroups();
