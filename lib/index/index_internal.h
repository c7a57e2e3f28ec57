#pragma once

#include <tebosdk/index.h>
#include <tebosdk/share.h>

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/deadline.h"
#include "base/system.h"

inline constexpr char kRecycleBin[] = "#recycle";

// Appends a line to a daemon's queue, under the lock that the daemon takes it away with; logged when it can't. `open` gives
// the queue, also a second time: the daemon may have taken it away meanwhile. told(queue) follows what was written.
void AppendToQueue(const std::function<Fd()> &open, const std::string &path, const std::string &line,
                   void (*told)(const Fd &queue));

// What changes in a row share for a second, as a copy of many files makes them.
struct ChangesTogether {
  struct Queue {
    std::string path;
    Fd file;
    void (*told)(const Fd &queue);
  };
  std::vector<Queue> queues;
  std::map<std::string, std::shared_ptr<TEBOSHARE>> shares;  // that of each folder; none when it is in none
  std::map<std::string, bool> media;                         // whether all in a folder is in that index
  Deadline end{1};
};
ChangesTogether *Together();  // NULL where changes come one by one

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
