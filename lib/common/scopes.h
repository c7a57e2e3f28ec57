// State that ends with its scope.
#pragma once

#include <tebocore.h>
#include <unistd.h>

// Acts as root, for files that only root may touch.
class AsRoot {
 public:
  AsRoot() : caller_(geteuid()), raised_(caller_ == 0 || seteuid(0) == 0) {}
  ~AsRoot() {
    if (raised_ && caller_ != 0 && seteuid(caller_) != 0) abort();  // never go on with rights that the caller lacks
  }
  AsRoot(const AsRoot &) = delete;
  AsRoot &operator=(const AsRoot &) = delete;
  explicit operator bool() const { return raised_; }

 private:
  uid_t caller_;
  bool raised_;
};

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
