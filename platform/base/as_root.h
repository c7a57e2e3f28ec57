// Acting as root where the process may, whatever its effective user is.
#pragma once

#include <stdlib.h>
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
