// The one reader of the mount table.
#pragma once

#include <sys/types.h>

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "common/failure.h"

struct Mount {
  dev_t device;        // what stat tells of the files on it, but for btrfs
  std::string root;    // the folder of the file system that is mounted, "/" as a rule
  std::string path;    // where
  std::string type;    // such as "ext4"; that of an older driver where a new one took its place
  std::string source;  // such as "/dev/md2"
  std::string options, fileSystemOptions;

  bool Has(std::string_view option) const;  // one of both, whole; a name alone also finds "name=value"
  // Also a file system that turned read-only by an error.
  bool IsReadOnly() const { return Has("ro") || Has("emergency_ro"); }
  bool IsBelow(std::string_view folder) const;  // at the folder or below it
};

// A field of a table of the kernel, which writes blanks, line ends and backslashes as "\040".
std::string DecodeField(std::string_view field);

// In the order of mounting, so that the last one at a path is what its files are on. Nothing, recorded, when the table can't
// be read.
std::optional<std::vector<Mount>> ReadMounts(Place caller = Here());
// The same for another process, which is named as "/proc/1": nothing when it has ended.
std::optional<std::vector<Mount>> ReadMountsOf(const std::string &process);
