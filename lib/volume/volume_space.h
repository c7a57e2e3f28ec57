// The spaces that volumes lie on.
#pragma once

#include <tebosdk/space.h>

#include <string>

#include "common/owned.h"

using Spaces = Owned<SPACE_INFO, TEBOSpaceInfoFree>;

// What the file system is on: the uppermost of a space's layers.
inline std::string DeviceOfSpace(const SPACE_INFO &space) { return *space.topPath ? space.topPath : space.path; }
