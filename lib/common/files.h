// Small files of /etc, /proc and /sys.
#pragma once

#include <string.h>

#include <optional>
#include <string>
#include <string_view>
#include <vector>

// The first line without its line end; nothing when the file can't be read or is empty.
std::optional<std::string> ReadFirstLine(const std::string &path);

// Writes into a file that exists, as those of /proc and /sys do.
bool WriteInto(const std::string &path, std::string_view text);

// The paths that match a pattern, sorted, or none; nothing on a failure, which is logged and recorded.
std::optional<std::vector<std::string>> Glob(const std::string &pattern);

// What follows the last slash. It points into the path.
inline const char *BaseName(const char *path) {
  const char *slash = strrchr(path, '/');
  return slash ? slash + 1 : path;
}
inline const char *BaseName(const std::string &path) { return BaseName(path.c_str()); }
