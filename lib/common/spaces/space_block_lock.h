#pragma once

#include <tebosdk/space.h>

#include "base/as_root.h"
#include "common/files.h"
#include "common/turn.h"

// Held from the first look at a space's super block to its writing: it is written as a whole, and its name, its arrays and its
// cache change at any moment.
class SpaceBlockLock {
 public:
  explicit SpaceBlockLock(const SPACE_INFO &space, Place caller = Here())
      : turn_(Format("/run/space_block.%s", BaseName(space.path)), 60, caller) {}
  explicit operator bool() const { return bool{turn_}; }

 private:
  AsRoot root_;
  Turn turn_;
};
