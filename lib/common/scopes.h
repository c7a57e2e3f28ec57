// State that ends with its scope.
#pragma once

#include <tebocore.h>

#include "base/as_root.h"

// Holds lock classes of the core library: FileLock lock(LOCK_SPACE | TLIBC_LOCK_EXCLUSIVE, 50); if (!lock) ...
class FileLock {
 public:
  FileLock(unsigned int classAndMode, int seconds)
      : class_(classAndMode & ~0xFU), taken_(TLIBCFileLock(classAndMode, seconds) == 0) {}
  ~FileLock() {
    if (taken_) TLIBCFileUnlock(class_);
  }
  FileLock(const FileLock &) = delete;
  FileLock &operator=(const FileLock &) = delete;
  explicit operator bool() const { return taken_; }

 private:
  unsigned int class_;
  bool taken_;
};
