// One's turn to change something that has many callers: a ChangeLock whose failure is recorded.
//
//   const Turn turn(kSettings, 30);
//   if (!turn) return -1;
#pragma once

#include <string>

#include "base/change.h"
#include "common/failure.h"

class Turn {
 public:
  // A file's own path excludes also whoever changes it by ChangeFile or through the core library. Any other path in a
  // folder that exists will do.
  Turn(const std::string &path, int seconds, Place caller = Here()) : lock_(FollowLinks(path), seconds) {
    if (lock_.Code()) FAIL_AT(caller, lock_.Code(), "Failed to lock %s, errno=%m", path.c_str());
  }
  explicit operator bool() const { return lock_.Code() == 0; }

 private:
  ChangeLock lock_;
};
