/*
 * Deletes privilege rules from the database, by their key or for whole batches of users.
 * TLIBAppPrivRuleDel and TLIBAppPrivRuleDelOne go through ChangeAndTell, so the plug-ins hear of
 * them; TLIBAppPrivRuleDelPure and TLIBAppPrivUidDel change the database without telling. Lists
 * and batches are deleted in one transaction.
 */
#include "common/common.h"

#include "apppriv/apppriv_internal.h"
#include "common/sqlite.h"

// Only type, ID and app pick the row; the addresses are not looked at. Deleting a rule that does
// not exist also ends in SQLITE_DONE and gives 0.
int AppPrivRuleDelete(const APPPRIV_RULE *rule, sqlite3 *db) {
  if (INVALID(!rule || !db || !rule->app || rule->type < 0 || rule->type > APPPRIV_DEFAULT)) return -1;
  const auto statement = Prepare(db, "DELETE FROM AppPrivRule WHERE Type == ? AND ID == ? AND App == ?;");
  if (statement) {
    sqlite3_bind_int(statement.get(), 1, rule->type);
    sqlite3_bind_int64(statement.get(), 2, rule->id);
    Bind(statement, 3, rule->app);
    if (sqlite3_step(statement.get()) == SQLITE_DONE) return 0;
  }
  return FAIL(kErrCommand, "Failed to delete a rule: %s", sqlite3_errmsg(db));
}

int TLIBAppPrivRuleDelPure(PTLIBCDLIST rules, sqlite3 *db) {
  if (INVALID(!rules || !db)) return -1;
  const auto remove = [](void *rule, void *from) {
    return AppPrivRuleDelete(static_cast<const APPPRIV_RULE *>(rule), static_cast<sqlite3 *>(from));
  };
  if (AllOrNone(db, [&] { return TLIBCDListForEach(rules, remove, db); }) < 0) return -1;
  // Comes after the commit, because SQLite refuses VACUUM inside a transaction.
  GiveRoomBack(db);
  return 0;
}

int TLIBAppPrivRuleDel(PTLIBCDLIST rules) {
  if (INVALID(!rules)) return -1;
  // ChangeAndTell takes a plain function pointer, so this can't capture anything and opens the
  // database itself.
  return ChangeAndTell(rules, true, [](PTLIBCDLIST list) {
    const PrivilegeDb db;
    return db ? TLIBAppPrivRuleDelPure(list, db.Get()) : -1;
  });
}

int TLIBAppPrivRuleDelOne(const APPPRIV_RULE *rule) {
  if (INVALID(!rule)) return -1;
  const PrivilegeRules rules(TLIBAppPrivDListAlloc());
  return rules && TLIBCDListAppend(rules.get(), rule) == 0 ? TLIBAppPrivRuleDel(rules.get()) : -1;
}

int TLIBAppPrivUidDel(const uint32_t *uids, int count) {
  if (INVALID(!uids || count < 1)) return -1;
  const PrivilegeDb db;
  if (!db) return -1;
  const auto statement = Prepare(db.Get(), "DELETE FROM AppPrivRule WHERE Type == 0 AND ID == ?;");
  const auto removeAll = [&] {
    for (int i = 0; i < count; i++) {
      if (uids[i] == 0) continue;  // a place in a batch that holds no user
      if (!statement || sqlite3_bind_int64(statement.get(), 1, uids[i]) != SQLITE_OK ||
          sqlite3_step(statement.get()) != SQLITE_DONE)
        return FAIL(kErrCommand, "Failed to delete the rules of %u: %s", uids[i], sqlite3_errmsg(db.Get())), -1;
      // Without the reset SQLite would refuse to bind the next user to a statement that has
      // already run.
      sqlite3_reset(statement.get());
    }
    return 0;
  };
  if (AllOrNone(db.Get(), removeAll) < 0) return -1;
  GiveRoomBack(db.Get());
  return 0;
}
