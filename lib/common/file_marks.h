// For what is slow to find out, such as the state of disks, and is written down under a lock that others need: look
// without the lock, and look again when another process has written meanwhile: it may have seen something newer.
//
//   for (;;) {
//     const FileMarks before({kTable});
//     ... look ...
//     const FileLock lock(...);
//     if (before.HaveChanged()) continue;
//     return write(...);
//   }
#pragma once

#include <sys/stat.h>

#include <initializer_list>
#include <utility>
#include <vector>

class FileMarks {
 public:
  FileMarks(std::initializer_list<const char *> paths) {
    for (const char *path : paths) marks_.emplace_back(path, StatusOf(path));
  }
  bool HaveChanged() const {
    for (const auto &[path, old] : marks_) {
      const struct stat now = StatusOf(path);
      if (now.st_ino != old.st_ino || now.st_dev != old.st_dev || now.st_ctim.tv_sec != old.st_ctim.tv_sec ||
          now.st_ctim.tv_nsec != old.st_ctim.tv_nsec)
        return true;
    }
    return false;
  }

 private:
  static struct stat StatusOf(const char *path) {  // all zero for a file that isn't there
    struct stat status {};
    if (stat(path, &status) != 0) status = {};
    return status;
  }
  std::vector<std::pair<const char *, struct stat>> marks_;
};
