// Putting something under a name as a whole: whoever looks finds nothing or the old, then the new.
#pragma once

#include "base/system.h"

// Makes something new under a free name beside a path: `make` is given names and answers like a system call. Folder
// copies skip such names, which only a process that was killed leaves behind. Empty on failure.
template <class Make>
std::string MakeBeside(const std::string &path, const Make &make) {
  for (int i = 0; i < 1000; i++) {
    std::string name = Format("%.*s._copy-%d-%d", static_cast<int>(path.rfind('/') + 1), path.c_str(), getpid(), i);
    if (make(name.c_str()) == 0) return name;
    if (errno != EEXIST) break;
  }
  return {};
}

// Makes something new under a path itself, or in place of what is there when that may be replaced.
template <class Make>
bool MakeInPlace(const std::string &path, bool replace, const Make &make) {
  if (make(path.c_str()) == 0) return true;
  if (errno != EEXIST || !replace) return false;
  const std::string beside = MakeBeside(path, make);
  if (beside.empty()) return false;
  if (rename(beside.c_str(), path.c_str()) == 0) return true;
  const int saved = errno;
  unlink(beside.c_str());
  errno = saved;
  return false;
}

// A file that gets its name when it is written. Until then it has none, or, where the file system knows no nameless
// files, one beside the target.
class Draft {
 public:
  Draft(const std::string &target, mode_t mode);
  ~Draft() {
    if (!beside_.empty()) unlink(beside_.c_str());
  }
  Draft(const Draft &) = delete;
  Draft &operator=(const Draft &) = delete;
  explicit operator bool() const { return static_cast<bool>(file); }
  // False with errno; EEXIST when the target exists and may not be replaced.
  bool Publish(bool replace);

  Fd file;

 private:
  std::string target_, beside_;
};
