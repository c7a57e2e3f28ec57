// The processes that keep a mounted file system from being unmounted, or from being made read-only.
#pragma once

#include <string>

#include "common/failure.h"

enum class MountUsers { kAll, kWriters };

// Asks them to end, and after some seconds ends them; never this process. How many are left, 0 when all are gone; -1,
// recorded, when nothing is mounted exactly there, or nobody can tell.
int EndMountUsers(const std::string &mountPoint, MountUsers which = MountUsers::kAll, Place caller = Here());
