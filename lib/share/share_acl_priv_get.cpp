#include <grp.h>
#include <sys/syscall.h>
#include <teboacl.h>
#include <tebosdk/user.h>

#include "share/share_internal.h"

namespace {

// Acts as another user, with his groups, where the process is root's.
class AsUser {
 public:
  explicit AsUser(const TEBOUSER &user) : uid_(geteuid()), gid_(getegid()) {
    if (uid_ == user.uid) {
      ready_ = true;
      return;
    }
    const int count = uid_ == 0 ? getgroups(0, nullptr) : -1;
    if (count < 0) return;
    groups_.resize(static_cast<size_t>(count));
    if (getgroups(count, groups_.data()) != count) return;
    changed_ = true;
    ready_ = initgroups(user.szName, user.gid) == 0 && setegid(user.gid) == 0 && seteuid(user.uid) == 0;
  }
  ~AsUser() {
    if (changed_ && (seteuid(uid_) != 0 || setegid(gid_) != 0 || setgroups(groups_.size(), groups_.data()) != 0))
      abort();
  }
  AsUser(const AsUser &) = delete;
  AsUser &operator=(const AsUser &) = delete;
  explicit operator bool() const { return ready_; }

 private:
  uid_t uid_;
  gid_t gid_;
  std::vector<gid_t> groups_;
  bool changed_ = false, ready_ = false;
};

}  // namespace

int TLIBShareUserACLPrivGet(const char *user, const char *path) {
  if (INVALID(!user || !path)) return -1;
  Owned<TEBOUSER, TEBOUserFree> account;
  if (TEBOUserGet(user, Out(account)) < 0) return -1;
  const uid_t caller = geteuid();
  const AsUser asUser(*account);
  if (!asUser) return FAIL(kErrPermission, "euid(%u) is not target user(%u) or root", caller, account->uid);
  return TLIBShareACLPrivGet(path);
}

int TLIBShareACLPrivGet(const char *path) {
  if (INVALID(!path)) return -1;
  constexpr long kGetPermission = 454;  // of the appliance's kernel: on others it is another call, or none
  unsigned int permission = 0;
  if (TEBOACLIsSupport(path, -1, 2) <= 0) return RECORD(kErrNotSupported);
  if (syscall(kGetPermission, path, &permission, 0) != 0) return FAILED("TEBOACLSysGetPerm(%s) Fail!", path);
  return permission & ~1U ? SHARE_PRIV_WRITE : SHARE_PRIV_NONE;
}
