#include "common/common.h"

#include "apppriv/apppriv_internal.h"

int AppPrivRuleStore(const APPPRIV_RULE *rule, sqlite3 *db) {
  const Owned<APPPRIV_RECORD, TEBOAppPrivRecordFree> record(TEBOAppPrivRecordAlloc(rule));
  if (!record) return FAILED_BY("TEBOAppPrivRecordAlloc failed.");
  return TEBOAppPrivDbSet(db, record.get()) < 0 ? FAILED_BY("TEBOAppPrivDbSet failed.") : 0;
}

int TLIBAppPrivRuleSet(PTLIBCDLIST rules) {
  if (INVALID(!rules)) return -1;
  return ChangeAndTell(rules, false, [](PTLIBCDLIST list) {
    const PrivilegeDb db;
    if (!db) return -1;
    return AllOrNone(db.Get(), [&] {
      return TLIBCDListForEach(
          list,
          [](void *rule, void *to) {
            return AppPrivRuleStore(static_cast<const APPPRIV_RULE *>(rule), static_cast<sqlite3 *>(to));
          },
          db.Get());
    });
  });
}

int TLIBAppPrivRuleSetOne(const APPPRIV_RULE *rule) {
  if (INVALID(!rule)) return -1;
  const PrivilegeRules rules(TLIBAppPrivDListAlloc());
  return rules && TLIBCDListAppend(rules.get(), rule) == 0 ? TLIBAppPrivRuleSet(rules.get()) : -1;
}
