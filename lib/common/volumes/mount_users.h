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

// Whether another process has a device open for writing, by whatever name.
bool HasWriters(const std::string &device);

// Who may go on changing what a folder holds, in words for the log; empty when nobody may. It may have got another name by now.
// Lasting users are those who have it or a part of it mounted by itself, also in a container, and disks whose blocks are in a
// file there; the others have files open for writing.
std::string FindFolderUser(const std::string &folder, const std::string &now, bool isLasting = false);
