// Putting something under a name in an open folder as a whole: whoever looks finds nothing or the old, then the new.
#pragma once

#include "base/system.h"

// Makes something new under a free name of the folder: `make` is given names and answers like a system call. Folder
// copies skip such names, which only a process that was killed leaves behind. Empty on failure.
template <class Make>
std::string MakeBeside(const Make &make) {
  for (int i = 0; i < 1000; i++) {
    std::string name = Format("._copy-%d-%d", getpid(), i);
    if (make(name.c_str()) == 0) return name;
    if (errno != EEXIST) break;
  }
  return {};
}

// Makes something new under a name itself, or in place of what is there when that may be replaced.
template <class Make>
bool MakeInPlace(int folder, const std::string &name, bool replace, const Make &make) {
  if (make(name.c_str()) == 0) return true;
  if (errno != EEXIST || !replace) return false;
  const std::string beside = MakeBeside(make);
  if (beside.empty()) return false;
  if (renameat(folder, beside.c_str(), folder, name.c_str()) == 0) return true;
  const int saved = errno;
  unlinkat(folder, beside.c_str(), 0);
  errno = saved;
  return false;
}

// Renames, and never replaces anything: EEXIST then. 0 or -1, as the next one.
int RenameToNew(int fromFolder, const std::string &from, int toFolder, const std::string &to);
// The name under which a folder lists what a name leads to: another one where names that differ in case, or otherwise, are one. ""
// when it lists none.
std::string NameInFolder(int folder, const std::string &name);
// Whether two names are one to a file system that ignores case, and lead to the same file.
bool IsOtherCase(int fromFolder, const std::string &from, int toFolder, const std::string &to);
// Renames, and replaces what has the new name. To the kernel a name that differs in case alone is there already: it changes, too.
int RenameOver(int fromFolder, const std::string &from, int toFolder, const std::string &to);
// Makes a link, device, pipe or socket like another one, with its times. 0 or -1.
int MakeLike(int fromFolder, const char *from, const struct stat &status, int toFolder, const char *name);
// Gives an open file a name, which must be free.
int LinkOpenFile(int file, int folder, const char *name);

// A file that gets its name when it is written. Until then it has none, or, where the file system knows no nameless
// files, one beside the target. Only its owner may open it until the writer says otherwise.
class Draft {
 public:
  Draft(int folder, std::string name);
  // A file that is there already gets one more name; it is none where that can't be.
  Draft(int folder, std::string name, Fd written);
  ~Draft() {
    if (!beside_.empty()) unlinkat(folder_, beside_.c_str(), 0);
  }
  Draft(const Draft &) = delete;
  Draft &operator=(const Draft &) = delete;
  explicit operator bool() const { return static_cast<bool>(file); }
  // Its name beside the target, for those who want a path; it gets one. "" with errno when it can't have any.
  const std::string &Beside();
  // False with errno: EEXIST when the target exists and may not be replaced, ENOSPC also when it shows only now that a
  // server has no room for what was written.
  bool Publish(bool replace);

  Fd file;

 private:
  int folder_;
  std::string name_, beside_;
};
