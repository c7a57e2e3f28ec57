#include <tebosdk/group.h>
#include <tebosdk/user.h>

#include "common/plugin_event.h"
#include "ldap/ldap_internal.h"

namespace {

constexpr time_t kFreshSeconds = 300;
constexpr char kExpireKey[] = "#TEBO@LDAP@EXPIRE@TIME";

// What is from the future is not fresh.
bool IsFresh(time_t made) {
  const time_t now = time(nullptr);
  return made <= now && now - made <= kFreshSeconds;
}

int LdapUGRefresh(int force, int type, unsigned lockClass, int (*rebuild)(), Place caller = Here()) {
  if (!force && !TEBOLDAPIsListNeedToUpdate(kAccountLists[type])) return 0;
  const char *kind = type == 0 ? "user" : "group";
  const auto facts = [&](PTLIBPLUGIN run, int result) {
    return TLIBPluginSetArg(run, "SERVER_TYPE", "ldap") < 0 || TLIBPluginSetArg(run, "DB_TYPE", kind) < 0 ||
                   TLIBPluginSetArgByInt(run, "RESULT", result) < 0
               ? -1
               : 0;
  };
  const auto refresh = [&]() -> int {
    if (TEBOLDAPBuildUGList(type) < 0) return FAILED_BY("TEBOLDAPBuildUGList(%d) failed.", type);
    const FileLock lock(lockClass | TLIBC_LOCK_EXCLUSIVE, 5);
    if (!lock) return FAIL_AT(caller, kErrLock, "Failed to lock the cache of directory %ss", kind);
    if (rebuild() < 0) return FAILED_BY("LDAP %s DB rebuild failed", kind);
    return 0;
  };
  return ChangeWithPlugins("dirsvs", "dirsvs_db_refresh", facts, refresh, caller);
}

}  // namespace

int TEBOLDAPIsListNeedToUpdate(const char *list) {
  struct stat status;
  const AsRoot root;
  return !list || stat(list, &status) != 0 || !IsFresh(status.st_mtime);
}

int TLIBLdapRefreshUser(int force) { return LdapUGRefresh(force, 0, LOCK_USER, TEBOUserDbRebuild); }
int TLIBLdapRefreshGroup(int force) { return LdapUGRefresh(force, 1, LOCK_GROUP, TEBOGroupDbRebuild); }

int TEBOLDAPBdbExpireTimeSet(PTLIBCBDB db) {
  if (INVALID(!db)) return -1;
  int32_t oldest = INT32_MAX;
  const AsRoot root;
  for (const char *list : kAccountLists) {
    struct stat status;
    oldest = std::min(oldest, stat(list, &status) == 0 ? static_cast<int32_t>(status.st_mtime) : 0);
  }
  return TLIBCBdbSet(db, kExpireKey, sizeof kExpireKey - 1, &oldest, sizeof oldest);
}

int TEBOLDAPBdbExpireTimeGet(PTLIBCBDB db, void **value) {
  if (INVALID(!db || !value)) return -1;
  int length;
  return TLIBCBdbGet(db, kExpireKey, sizeof kExpireKey - 1, value, &length);
}

int TEBOLDAPBdbExpireTimeDelete(PTLIBCBDB db) {
  if (INVALID(!db)) return -1;
  return TLIBCBdbDelete(db, kExpireKey, sizeof kExpireKey - 1) < 0 && TLIBCErrGet() != kErrKeyAbsent ? -1 : 0;
}

int TEBOLDAPBdbIsNeedToRebuild(PTLIBCBDB db) {
  if (INVALID(!db)) return 0;
  void *value = nullptr;
  if (TEBOLDAPBdbExpireTimeGet(db, &value) < 0) return TLIBCErrGet() == kErrKeyAbsent;
  int32_t made;
  memcpy(&made, value, sizeof made);
  TLIBCBdbFree(value);
  return !IsFresh(made);
}
