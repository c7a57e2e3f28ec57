/*
 * Stores privilege rules and moves them from one ID to another. TLIBAppPrivRuleSet runs inside
 * ChangeAndTell and writes its list in one transaction, each rule passing through AppPrivRuleStore
 * as a flat record. MoveRules updates the rows directly, without telling the plug-ins.
 */
#include "common/common.h"

#include "apppriv/apppriv_internal.h"
#include "common/sqlite.h"

int AppPrivRuleStore(const APPPRIV_RULE *rule, sqlite3 *db) {
  // A rule without any address gets no record, so it fails here before the database is touched.
  const Owned<APPPRIV_RECORD, TEBOAppPrivRecordFree> record(TEBOAppPrivRecordAlloc(rule));
  if (!record) return FAILED_BY("TEBOAppPrivRecordAlloc failed.");
  return TEBOAppPrivDbSet(db, record.get()) < 0 ? FAILED_BY("TEBOAppPrivDbSet failed.") : 0;
}

int TLIBAppPrivRuleSet(PTLIBCDLIST rules) {
  if (INVALID(!rules)) return -1;
  return ChangeAndTell(rules, false, [](PTLIBCDLIST list) {
    const PrivilegeDb db;
    if (!db) return -1;
    // One rule that can't be stored undoes those written before it.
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

int MoveRules(int type, uint32_t from, uint32_t to) {
  const PrivilegeDb db;
  if (!db) return -1;
  // Where the receiver already has a rule for the same type and app, the unique index would stop
  // the update. With OR REPLACE the receiver's own rule is deleted and the moved one stays. Having
  // nothing to move is a success too.
  const auto statement = Prepare(db.Get(), "UPDATE OR REPLACE AppPrivRule SET ID = ? WHERE ID == ? AND Type == ?;");
  if (statement && sqlite3_bind_int64(statement.get(), 1, to) == SQLITE_OK &&
      sqlite3_bind_int64(statement.get(), 2, from) == SQLITE_OK &&
      sqlite3_bind_int(statement.get(), 3, type) == SQLITE_OK && sqlite3_step(statement.get()) == SQLITE_DONE)
    return 0;
  return FAIL(kErrCommand, "Failed to give the rules of %u to %u: %s", from, to, sqlite3_errmsg(db.Get()));
}
