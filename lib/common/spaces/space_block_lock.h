#pragma once

#include <tebosdk/space.h>

#include "base/as_root.h"
#include "base/change.h"
#include "common/failure.h"
#include "common/files.h"

// Held from the first look at a space's super block to its writing: it is written as a whole, and its name, its arrays and its
// cache change at any moment.
class SpaceBlockLock {
 public:
  explicit SpaceBlockLock(const SPACE_INFO &space, Place caller = Here())
      : lock_(Format("/run/space_block.%s", BaseName(space.path)), 60) {
    if (lock_.Code()) FAIL_AT(caller, lock_.Code(), "Others change the tebo-block of %s, errno=%m", space.path);
  }
  explicit operator bool() const { return lock_.Code() == 0; }

 private:
  AsRoot root_;
  ChangeLock lock_;
};
