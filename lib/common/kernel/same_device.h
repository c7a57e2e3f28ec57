// Block devices have many names.
#pragma once

#include <sys/stat.h>

#include <string>

// Whether two names mean one device. One that is gone is only what its own name says.
inline bool IsSameDevice(const std::string &name, const std::string &other) {
  struct stat one, two;
  return name == other || (stat(name.c_str(), &one) == 0 && S_ISBLK(one.st_mode) && stat(other.c_str(), &two) == 0 &&
                           S_ISBLK(two.st_mode) && one.st_rdev == two.st_rdev);
}
