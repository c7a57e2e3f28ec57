#pragma once

#include <sys/stat.h>

#include <string>
#include <string_view>

// Whether a path leads to a folder, also by a link.
inline bool IsFolder(const std::string &path) {
  struct stat status;
  return stat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode);
}

// Whether a name is that of an entry in a folder, and leads to no other one.
inline bool IsEntryName(std::string_view name) {
  return !name.empty() && name != "." && name != ".." && name.find('/') == std::string_view::npos;
}
