// The processes that keep a mounted file system from being unmounted, or from being made read-only.
#pragma once

#include <sys/types.h>

#include <string>

#include "common/failure.h"

enum class MountUsers { kAll, kWriters };

// Asks them to end, and after some seconds ends them; never this process. How many are left, 0 when all are gone; -1,
// recorded, when nothing is mounted exactly there, or nobody can tell.
int EndMountUsers(const std::string &mountPoint, MountUsers which = MountUsers::kAll, Place caller = Here());

// Whether something keeps a file system mounted that no signal ends: another one that is mounted inside, a file that is swap
// space, a loop device or a LUN, or this process. Then ending the others would be for nothing. Also when that can't be told.
bool IsHeldForGood(const std::string &mountPoint, Place caller = Here());

// Whether another process has a file or a device open for writing.
bool HasWriters(const std::string &path);

// Another process that may go on changing what a folder holds, by what it has open there: 0 when there is none.
pid_t FindClient(const std::string &folder);
