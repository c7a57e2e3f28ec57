#include "common/common.h"

#include <sys/syscall.h>
#include <teboacl.h>
#include <tebosdk/user.h>

#include "common/as_user.h"
#include "share/share_internal.h"

int TLIBShareUserACLPrivGet(const char *user, const char *path) {
  if (INVALID(!user || !path)) return -1;
  Owned<TEBOUSER, TEBOUserFree> account;
  if (TEBOUserGet(user, Out(account)) < 0) return -1;
  const uid_t caller = geteuid();
  const AsUser asUser(account->szName, account->uid, account->gid);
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
