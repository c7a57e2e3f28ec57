#pragma once

#include <tebosdk/space.h>

#include "common/failure.h"

// Holds the volume groups for one change. The process that has it calls LVM directly: the functions for volumes of a
// pool take this lock, too.
class VgLock {
  static constexpr int kSeconds = 10;

 public:
  VgLock() : lock_(TEBOSpaceLock(SPACE_LOCK_VG, kSeconds)) {
    if (lock_ < 0) FAILED_BY("lock 'storage manager failed, teboerr=");
  }
  ~VgLock() {
    if (lock_ >= 0) TEBOSpaceUnLock(lock_);
  }
  VgLock(const VgLock &) = delete;
  VgLock &operator=(const VgLock &) = delete;
  explicit operator bool() const { return lock_ >= 0; }

 private:
  int lock_;
};
