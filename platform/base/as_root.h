// Acting as root where the process may, whatever its effective user is.
#pragma once

#include <stdlib.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/fork_lock.h"

// Rights that the process has for moments, and all its threads with it. A child that another thread forks meanwhile would keep
// them: it gives them back as its first step.
class BorrowedRights {
 public:
  BorrowedRights(const BorrowedRights &) = delete;
  BorrowedRights &operator=(const BorrowedRights &) = delete;

 protected:
  BorrowedRights() = default;
  ~BorrowedRights() = default;
  virtual void GiveBack() = 0;  // also when they have hardly been taken

  // Before the first change. What is made from now on has the mode that its maker gives it, but only its owner may write: the
  // caller's own umask would close the system's folders to others, or open them.
  void Begin() {
    const ForkLock::Hold noFork(forks);
    mask_ = umask(022);
    outer_ = innermost;
    if (!outer_) thread = pthread_self();
    innermost = this;
  }
  void End() {
    GiveBack();
    const ForkLock::Hold noFork(forks);
    umask(mask_);
    innermost = outer_;
  }

 private:
  static void BeforeFork() { forks.Take(); }
  static void AfterFork() { forks.Leave(); }
  static void LeaveToParent() {
    if (innermost && !pthread_equal(thread, pthread_self()))
      for (; innermost; innermost = innermost->outer_) {
        innermost->GiveBack();
        umask(innermost->mask_);
      }
    forks.Leave();
  }

  static inline ForkLock forks;
  static inline BorrowedRights *innermost;
  static inline pthread_t thread;
  static inline const int atFork = pthread_atfork(BeforeFork, AfterFork, LeaveToParent);
  BorrowedRights *outer_ = nullptr;
  mode_t mask_ = 0;
};

// Acts as root, for files that only root may touch. The real user changes, too: a shell gives up rights that the real
// user lacks. So does the group: it would be that of new files.
class AsRoot final : BorrowedRights {
 public:
  AsRoot() : raised_(geteuid() == 0) {
    if (!raised_) {
      getresuid(&user_.real, &user_.effective, &user_.saved);
      getresgid(&group_.real, &group_.effective, &group_.saved);
    }
    outerCaller_ = caller;
    Begin();
    if (raised_) return;
    raised_ = setresuid(0, 0, 0) == 0;
    if (!raised_) return;
    if (setresgid(0, 0, 0) != 0) abort();
    caller = user_.effective;
  }
  ~AsRoot() { End(); }
  explicit operator bool() const { return raised_; }

  // The caller's effective user, also while the process acts as root.
  static uid_t Caller() { return caller ? caller : geteuid(); }

 private:
  struct Ids {
    unsigned int real = 0, effective = 0, saved = 0;
  };

  void GiveBack() override {
    caller = outerCaller_;
    if (user_.effective != 0 && (setresgid(group_.real, group_.effective, group_.saved) != 0 ||
                                 setresuid(user_.real, user_.effective, user_.saved) != 0))
      abort();  // never go on with rights that the caller lacks
  }

  static inline uid_t caller = 0;
  Ids user_, group_;
  uid_t outerCaller_ = 0;
  bool raised_;
};
