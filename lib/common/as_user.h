// Acting as an ordinary user, for what lies where that user may have put anything.
#pragma once

#include <grp.h>

#include <vector>

#include "base/as_root.h"

class AsUser {
 public:
  AsUser(uid_t uid, gid_t gid) : group_(getegid()) {
    const int count = getgroups(0, nullptr);
    groups_.resize(count > 0 ? static_cast<size_t>(count) : 0);
    if (!root_ || getgroups(count, groups_.data()) != count) return;
    changed_ = true;
    valid_ = setgroups(1, &gid) == 0 && setegid(gid) == 0 && seteuid(uid) == 0;
  }
  ~AsUser() {
    // Never go on with rights that the caller lacks, or without those it has.
    if (changed_ && (seteuid(0) != 0 || setegid(group_) != 0 || setgroups(groups_.size(), groups_.data()) != 0))
      abort();
  }
  AsUser(const AsUser &) = delete;
  AsUser &operator=(const AsUser &) = delete;
  explicit operator bool() const { return valid_; }

 private:
  const AsRoot root_;
  gid_t group_;
  std::vector<gid_t> groups_;
  bool changed_ = false, valid_ = false;
};
