#include "common/common.h"

#include "common/accounts/privileges.h"

#include <tebosdk/group.h>
#include <tebosdk/user.h>

bool IsLocalNumber(int type, uint32_t id) {
  const KeepRecord keep;
  Owned<TEBOUSER, TEBOUserFree> user;
  Owned<TEBOGROUP, TEBOGroupFree> group;
  return type == APPPRIV_USER ? TEBOUserGetLocalByUID(id, Out(user)) == 0 || TLIBCErrGet() != kErrNoSuchUser
                              : TEBOGroupGetLocalByGID(id, Out(group)) == 0 || TLIBCErrGet() != kErrNoSuchGroup;
}

// Of a local account's rule only the denials: it may also be about the other one, who is to be kept out.
static int AddDenials(void *rule, void *to) {
  const auto *each = static_cast<const APPPRIV_RULE *>(rule);
  TLIBCSzListRemoveAll(each->allow);
  return each->deny->count > 0 ? TLIBCDListAppend(static_cast<PTLIBCDLIST>(to), each) : 0;
}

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
  const auto add = [&](int type, uint32_t id) {
    if (TEBOGetAuthType(user) == AUTH_LOCAL || !IsLocalNumber(type, id))
      return TLIBAppPrivRuleGet(db.Get(), type, id, app, standard, rules);
    const PrivilegeRules found(TLIBAppPrivDListAlloc());
    if (!found || TLIBAppPrivRuleGet(db.Get(), type, id, app, standard, found.get()) < 0) return -1;
    return TLIBCDListForEach(found.get(), AddDenials, rules);
  };
  int result = add(APPPRIV_USER, uid);
  for (int i = 0; i < groups->count && result == 0; i++) {
    const auto gid = ParseNumber<uint32_t>(groups->items[i]);
    result = gid ? add(APPPRIV_GROUP, *gid) : RECORD(kErrMalformed);
  }
  if (result == 0) result = TLIBAppPrivRuleGet(db.Get(), APPPRIV_DEFAULT, 0, app, standard, rules);
  return result < 0 ? failed("TLIBAppPrivRuleGet") : 0;
}
