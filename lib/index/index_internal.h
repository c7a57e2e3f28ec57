#pragma once

#include <tebosdk/index.h>

#include <functional>
#include <string>
#include <string_view>

#include "base/system.h"

// Appends a line to a daemon's queue, under the lock that the daemon takes it away with. False, logged, when it can't.
// `open` gives the queue, also a second time: the daemon may have taken it away meanwhile.
bool AppendToQueue(const std::function<Fd()> &open, const std::string &path, const std::string &line);

// A name with a line feed would add lines of its own: then it is the folder above that has changed.
inline std::string FolderWithoutLineFeed(const std::string &path) {
  const std::string clean = path.substr(0, path.find('\n'));
  return clean.substr(0, clean.rfind('/') + 1);
}
inline bool HasLineFeed(const std::string &path) { return path.find('\n') != std::string::npos; }

// Whether a daemon has a line in its queue, or in the copy that it works on.
bool IsQueued(const std::string &queue, std::string_view line);

// An absolute path; links are followed as far as there is something, and up to the last part. Empty when it can't be told.
std::string FullPath(const char *path);
