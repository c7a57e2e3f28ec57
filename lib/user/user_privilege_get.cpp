#include "common/common.h"

#include "common/accounts/privileges.h"
#include "user/user_internal.h"

PTLIBSZLIST TLIBUserPrivilegeGet(const char *user) { return TLIBAppPrivUserListGet(user, kEverywhere); }

PTLIBSZLIST TLIBUserPrivilegeGetDefault() {
  Owned<TLIBSZLIST, TLIBCSzListFree> apps(TLIBCSzListAlloc(0));
  if (!apps) return RECORD(kErrNoMemory);
  const bool hasDisks = TLIBCMaxDiskGet() != 0;
  for (const char *app : {"TEBO.FTP", "TEBO.OPX.App.DocuPort3.Instance", "TEBO.Rsync", "TEBO.WebDav"})
    if ((hasDisks || strcmp(app, "TEBO.Rsync") != 0) && TLIBCSzListPush(Out(apps), app) < 0) return nullptr;
  return apps.release();
}

int TLIBUserPrivilegeHas(const char *user, const char *app) {
  if (INVALID(!user || !app)) return 0;
  if (IsAdmin(user) || IsGuest(user)) return IsAdmin(user);
  const PrivilegeRules rules(TLIBAppPrivDListAlloc());
  if (!rules || RulesAbout(user, app, 0, rules.get()) < 0) return 0;
  int verdict = 0;
  const auto look = [](void *rule, void *found) {
    const int said = TEBOAppPrivLooseGetByRule(static_cast<const APPPRIV_RULE *>(rule));
    int &highest = *static_cast<int *>(found);
    highest = std::max(highest, said);  // 2 denies
    return 0;
  };
  TLIBCDListForEach(rules.get(), look, &verdict);
  return verdict == 1;
}

int TLIBUserPrivilegeExist(const char *user) {
  if (INVALID(!user)) return 0;
  if (IsAdmin(user) || IsGuest(user)) return 0;
  const PrivilegeRules rules(TLIBAppPrivDListAlloc());
  return rules && TLIBAppPrivRuleUserGet(user, rules.get()) == 0 && TLIBCDListCount(rules.get()) > 0;
}
