// Acting as another user, with all groups of that user, for what lies where the user may have put anything.
#pragma once

#include <grp.h>

#include <vector>

#include "base/as_root.h"

// Only a process that acts as root, or as that user already, can: see AsRoot.
class AsUser final : BorrowedRights {
 public:
  AsUser(const char *name, uid_t uid, gid_t gid) : uid_(geteuid()), gid_(getegid()) {
    if (uid_ == uid) {
      ready_ = true;
      return;
    }
    const int count = uid_ == 0 ? getgroups(0, nullptr) : -1;
    if (count < 0) return;
    groups_.resize(static_cast<size_t>(count));
    if (getgroups(count, groups_.data()) != count) return;
    changed_ = true;
    Begin();
    ready_ = initgroups(name, gid) == 0 && setegid(gid) == 0 && seteuid(uid) == 0;
  }
  ~AsUser() {
    if (changed_) End();
  }
  explicit operator bool() const { return ready_; }

 private:
  void GiveBack() override {
    // Never go on with rights that the caller lacks, or without those it has.
    if (seteuid(uid_) != 0 || setegid(gid_) != 0 || setgroups(groups_.size(), groups_.data()) != 0) abort();
  }

  uid_t uid_;
  gid_t gid_;
  std::vector<gid_t> groups_;
  bool changed_ = false, ready_ = false;
};
