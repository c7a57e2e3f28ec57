#pragma once

#include <tebosdk/fs.h>

#include "common/mounts.h"
#include "common/run.h"

// The mount whose files an existing path belongs to. Nothing, recorded, when that can't be told.
std::optional<Mount> MountHolding(const char *path, Place caller = Here());

// The type of a mounted file system, given the magic number that statfs tells; FS_UNKNOWN for any other.
int TypeOfMount(const Mount &mount, uint32_t magic);
int TypeOfMagic(uint32_t magic);

// How the table's folders are compared with a caller's path: links followed where it exists, no slash at the end.
std::string ResolveFolder(const char *path);

// The pools that ZFS knows, or one of them, with their devices. Nothing, recorded, when the tool doesn't run.
struct ZfsPool {
  std::string name, device;
};
std::optional<std::vector<ZfsPool>> ReadZfsPools(const std::string &name = {}, Place caller = Here());
