#include "common/common.h"

#include "common/accounts/privileges.h"

#include <tebosdk/group.h>
#include <tebosdk/user.h>

int RulesAbout(const char *user, const char *app, int standard, PTLIBCDLIST rules, Place caller) {
  const auto failed = [&](const char *what) {
    LogLineWithRecord(LOG_ERR, caller.file, caller.line, "%s(%s) failed.", what, user);
    return -1;
  };
  const PrivilegeDb db(caller);
  if (!db) return -1;
  uint32_t uid;
  if (TEBOUserGetUGID(user, &uid, nullptr) < 0) return failed("TEBOUserGetUGID");
  const Owned<TLIBSZLIST, TLIBCSzListFree> groups(TLIBGroupInfoListGet(user, 0));
  if (!groups) return failed("TLIBGroupInfoListGet");
  int result = TLIBAppPrivRuleGet(db.Get(), APPPRIV_USER, uid, app, standard, rules);
  for (int i = 0; i < groups->count && result == 0; i++) {
    const auto gid = ParseNumber<uint32_t>(groups->items[i]);
    result = gid ? TLIBAppPrivRuleGet(db.Get(), APPPRIV_GROUP, *gid, app, standard, rules) : RECORD(kErrMalformed);
  }
  if (result == 0) result = TLIBAppPrivRuleGet(db.Get(), APPPRIV_DEFAULT, 0, app, standard, rules);
  return result < 0 ? failed("TLIBAppPrivRuleGet") : 0;
}
