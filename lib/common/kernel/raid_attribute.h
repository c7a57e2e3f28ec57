#pragma once

#include <string>

#include "base/system.h"

// An attribute that the md driver has for an array: "/sys/block/md3/md/" + name. WriteInto changes it.
inline std::string RaidAttribute(int number, const char *name) { return Format("/sys/block/md%d/md/%s", number, name); }
