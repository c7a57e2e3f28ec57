// What the kernel does with btrfs as with no other file system.
#pragma once

#include <functional>
#include <initializer_list>
#include <string>
#include <string_view>

#include "common/failure.h"

// Runs the btrfs tool: its exit status, recorded unless it is 0; -1 without a record when there is no such tool.
int RunBtrfs(std::initializer_list<std::string> arguments, Place caller = Here());

// Mounts a file system with a function that gives 0 when it has done so, and gives its result. Of a btrfs and its copies the
// kernel knows one, which was written to last, and refuses the others: here also that one is mounted which was asked for.
int MountAmongCopies(std::string_view fsName, const std::function<int()> &mount);

// Takes from the tools of a mounted btrfs what the kernel would go on with for hours though they are ended, and keep the file
// system mounted. A scrub is cancelled, and can be resumed. The replacement of a disk goes on by itself, also after a restart.
void ReleaseFromTools(const std::string &mountPoint);
