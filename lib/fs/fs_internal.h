#pragma once

#include <tebosdk/fs.h>

#include <functional>

#include "common/kernel/mounts.h"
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

// What the superblock of an ext file system tells, also while it is mounted.
struct ExtSuper {
  uint64_t blocks, blockSize;
  bool is64bit, isMetaBg;
  unsigned int reservedGdtBlocks;  // for growing
  uint64_t Size() const { return blocks * blockSize; }
};
// Nothing, recorded, for anything else.
std::optional<ExtSuper> ReadExtSuper(const char *device, Place caller = Here());

// Does some work in the folder where a device is mounted, and gives its result. A device that isn't mounted is for that time,
// in a process that alone sees it there: whatever ends the work ends the mount, too. -1, recorded, when it can't be mounted.
int OnMounted(const char *device, const std::function<int(const std::string &folder)> &work, Place caller = Here());

// -1, recorded, while blocks of a volume are on SSDs that are missing or not in use: what would be mended without them is
// destroyed when they come back.
int RefuseWithoutCache(const char *device, Place caller = Here());

// A file in /tmp that tells others how far a long task is. Only what root wrote there is believed.
int WriteProgress(const std::string &path, const std::string &text, Place caller = Here());
std::optional<std::string> ReadProgress(const std::string &path, Place caller = Here());
std::string ProgressPath(const char *tool, const char *device);  // "/tmp/mkfs.progress.md2"
