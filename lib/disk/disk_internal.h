#pragma once

#include <tebosdk/ebox.h>

#include <string>

#include "base/system.h"
#include "common/owned.h"

// 1 with the open disk; 0 when it holds no medium, as a card reader without a card; -1, logged.
int OpenDisk(const char *path, Fd *disk);

// The size in bytes; nothing on a failure, which is logged.
std::optional<uint64_t> ReadDiskSize(const Fd &disk, const char *path);

inline std::string DevicePath(std::string_view name) {
  return (name.starts_with("/dev/") ? "" : "/dev/") + std::string(name);
}

// The expansion units; nothing, which is logged, when the machine has no room for any or they can't be listed.
using ExpansionUnits = Owned<EBOX_INFO, TEBOEBoxInfoEnumFree>;
std::optional<ExpansionUnits> EnumExpansionUnits();
