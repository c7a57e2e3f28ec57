#pragma once

#include <sys/stat.h>

#include <string>
#include <string_view>

#include "base/system.h"

// A folder's path without the slashes at its end.
inline std::string_view WithoutSlash(std::string_view folder) {
  while (folder.size() > 1 && folder.ends_with('/')) folder.remove_suffix(1);
  return folder;
}

// Whether a path is a folder or lies below it.
inline bool IsAtOrBelow(std::string_view path, std::string_view folder) {
  return path.starts_with(folder) && (path.size() == folder.size() || path[folder.size()] == '/');
}

// Whether a path leads to a folder, also by a link.
inline bool IsFolder(const std::string &path) {
  struct stat status;
  return stat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode);
}

// Makes a folder of the system's own that all may enter, whatever the caller's umask, or opens it to them; false with errno.
inline bool MakeOpenFolder(const std::string &path) {
  return (mkdir(path.c_str(), 0755) == 0 || errno == EEXIST) && chmod(path.c_str(), 0755) == 0;
}

// Puts a file's content, or a folder's names, on the disk; false with errno.
inline bool IsSynced(const std::string &path) {
  const Fd file = Open(path.c_str(), O_RDONLY);
  return file && fsync(file.Get()) == 0;
}

// Whether a name is that of an entry in a folder, and leads to no other one.
inline bool IsEntryName(std::string_view name) {
  return !name.empty() && name != "." && name != ".." && name.find('/') == std::string_view::npos;
}
