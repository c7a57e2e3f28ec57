// Files that have several names in a tree: their copies get the same names.
#pragma once

#include <sys/stat.h>

#include <map>
#include <string>

#include "common/tree.h"

class Twins {
 public:
  // Where the copy of such a file is now, by the way from the top of the copied tree.
  void Note(const struct stat &file, const std::string &way, const struct stat &copy);
  // The copy that a file has got by another name, open. None where it is to be copied: it has got none, or either has
  // changed since.
  Fd Find(const struct stat &file, const Descent &copy) const;

 private:
  struct Copy {
    std::string way;
    timespec changed;
  };
  std::map<std::pair<dev_t, ino_t>, Copy> copies_;  // by their sources
};
