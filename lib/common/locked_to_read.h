#pragma once

#include <tebosdk/error.h>

#include "common/failure.h"
#include "common/scopes.h"

// A database that is open to be read, and locked as long.
template <unsigned classes, auto open, auto close>
class LockedToRead {
 public:
  explicit LockedToRead(Place caller = Here()) : lock_(classes | TLIBC_LOCK_SHARED, 5) {
    if (!lock_)
      FAIL_AT(caller, kErrLock, "The database is locked");
    else if (db_ = open(); !db_)
      FAIL_AT(caller, kErrOpen, "The database can't be opened");
  }
  ~LockedToRead() {
    if (db_) close(db_);
  }
  LockedToRead(const LockedToRead &) = delete;
  LockedToRead &operator=(const LockedToRead &) = delete;
  explicit operator bool() const { return db_ != nullptr; }  // false: recorded
  auto *Get() const { return db_; }
  auto *operator->() const { return db_; }

 private:
  FileLock lock_;
  decltype(open()) db_ = nullptr;
};
