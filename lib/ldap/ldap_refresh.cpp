#include "common/common.h"

#include <tebosdk/group.h>
#include <tebosdk/user.h>

#include "common/directory/list_refresh.h"
#include "ldap/ldap_internal.h"

namespace {

constexpr ListAge kAge = {"#TEBO@LDAP@EXPIRE@TIME", kAccountLists};

int LdapUGRefresh(int force, int type, unsigned lockClass, int (*rebuild)(), Place caller = Here()) {
  if (!force && !TEBOLDAPIsListNeedToUpdate(kAccountLists[type])) return 0;
  const char *kind = type == 0 ? "user" : "group";
  const auto refresh = [&]() -> int {
    if (TEBOLDAPIsBinded(nullptr) && ShutOutSystemNumbers() < 0)
      LOG(LOG_ERR, "The directory's client has no new limit");
    if (TEBOLDAPBuildUGList(type) < 0) return FAILED_BY("TEBOLDAPBuildUGList(%d) failed.", type);
    const FileLock lock(lockClass | TLIBC_LOCK_EXCLUSIVE, 5);
    if (!lock) return FAIL_AT(caller, kErrLock, "Failed to lock the cache of directory %ss", kind);
    if (rebuild() < 0) return FAILED_BY("LDAP %s DB rebuild failed", kind);
    return 0;
  };
  return RefreshWithPlugins("ldap", type, refresh, caller);
}

}  // namespace

int TLIBLdapRefreshUser(int force) { return LdapUGRefresh(force, 0, LOCK_USER, TEBOUserDbRebuild); }
int TLIBLdapRefreshGroup(int force) { return LdapUGRefresh(force, 1, LOCK_GROUP, TEBOGroupDbRebuild); }

int TEBOLDAPIsListNeedToUpdate(const char *list) {
  const AsRoot root;
  return IsListOld(list);
}
int TEBOLDAPBdbExpireTimeSet(PTLIBCBDB db) {
  const AsRoot root;
  return INVALID(!db) ? -1 : kAge.Set(db);
}
int TEBOLDAPBdbExpireTimeGet(PTLIBCBDB db, void **value) { return INVALID(!db || !value) ? -1 : kAge.Get(db, value); }
int TEBOLDAPBdbExpireTimeDelete(PTLIBCBDB db) { return INVALID(!db) ? -1 : kAge.Delete(db); }
int TEBOLDAPBdbIsNeedToRebuild(PTLIBCBDB db) { return INVALID(!db) ? 0 : kAge.IsOld(db); }
