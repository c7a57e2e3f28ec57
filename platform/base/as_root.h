// Acting as root where the process may, whatever its effective user is.
#pragma once

#include <stdlib.h>
#include <sys/stat.h>
#include <unistd.h>

// Acts as root, for files that only root may touch. The real user changes, too: a shell gives up rights that the real
// user lacks. So does the group: it would be that of new files. What is made has the mode that its maker gives it, but
// that only its owner may write: the caller's own umask would close the system's folders to others, or open them.
class AsRoot {
 public:
  AsRoot() : mask_(umask(022)), raised_(geteuid() == 0) {
    if (raised_) return;
    getresuid(&user_.real, &user_.effective, &user_.saved);
    getresgid(&group_.real, &group_.effective, &group_.saved);
    raised_ = setresuid(0, 0, 0) == 0;
    if (!raised_) return;
    if (setresgid(0, 0, 0) != 0) abort();
    outer_ = caller_;
    caller_ = user_.effective;
  }
  ~AsRoot() {
    umask(mask_);
    if (!raised_ || user_.effective == 0) return;
    caller_ = outer_;
    if (setresgid(group_.real, group_.effective, group_.saved) != 0 ||
        setresuid(user_.real, user_.effective, user_.saved) != 0)
      abort();  // never go on with rights that the caller lacks
  }
  AsRoot(const AsRoot &) = delete;
  AsRoot &operator=(const AsRoot &) = delete;
  explicit operator bool() const { return raised_; }

  // The caller's effective user, also while the process acts as root.
  static uid_t Caller() { return caller_ ? caller_ : geteuid(); }

 private:
  struct Ids {
    unsigned int real = 0, effective = 0, saved = 0;
  };
  static inline uid_t caller_ = 0;
  Ids user_, group_;
  uid_t outer_ = 0;
  mode_t mask_;
  bool raised_;
};
