/*
 * Reads privilege rules and appends them to a list of the caller's. The queries all run through
 * Read, which binds the parameters with a callback and turns each row into a rule. Names of users
 * and groups are first resolved to their numeric IDs, and TLIBAppPrivRuleGet does the rest. A read
 * that fails midway leaves the rules appended so far in the list, so callers must look at the
 * result before using it.
 */
#include "common/common.h"

#include "apppriv/apppriv_internal.h"

#include <tebosdk/group.h>
#include <tebosdk/user.h>

#include "common/sqlite.h"

namespace {

// A NULL column is no failure and leaves the list empty.
bool Fill(PTLIBSZLIST *list, const char *addresses) { return !addresses || TLIBCStrSep(addresses, ",", list) >= 0; }

// Appends the rows of a query; bind fills in its parameters.
template <class Bind>
int Read(sqlite3 *db, const char *query, bool standard, PTLIBCDLIST rules, const Bind &bind, Place caller = Here()) {
  const auto statement = Prepare(db, query);
  if (!statement) return FAIL_AT(caller, kErrCommand, "sqlite3_prepare_v2 error: %s.", sqlite3_errmsg(db));
  sqlite3_stmt *prepared = statement.get();
  if (bind(prepared) != SQLITE_OK) return FAIL_AT(caller, kErrCommand, "Failed to bind: %s", sqlite3_errmsg(db));
  int step;
  while ((step = sqlite3_step(prepared)) == SQLITE_ROW) {
    // SQLite's text is valid only until the next step, so nothing may keep this pointer; the app
    // is duplicated below.
    const auto text = [&](int column) { return reinterpret_cast<const char *>(sqlite3_column_text(prepared, column)); };
    // The schema lets App be NULL; such a row belongs to no application and is passed over.
    if (!text(2)) continue;
    // Freed at the end of each pass, since the list takes a copy.
    const PrivilegeRule rule(TLIBAppPrivRuleAlloc());
    if (!rule) return -1;
    rule->type = sqlite3_column_int(prepared, 0);
    rule->id = static_cast<uint32_t>(sqlite3_column_int64(prepared, 1));
    rule->app = strdup(text(2));
    // Each form as written is followed by its standard form, so standard adds one: columns 3 and 5
    // become 4 and 6.
    if (!rule->app || !Fill(&rule->allow, text(3 + standard)) || !Fill(&rule->deny, text(5 + standard)) ||
        TLIBCDListAppend(rules, rule.get()) < 0)
      return FAIL_AT(caller, kErrFailure, "Failed to take up a rule");
  }
  // Half of the rules let others in than all of them.
  return step == SQLITE_DONE ? 0 : FAIL_AT(caller, kErrCommand, "Failed to read the rules: %s", sqlite3_errmsg(db));
}

// For queries without parameters.
constexpr auto kNothing = [](sqlite3_stmt *) { return SQLITE_OK; };

}  // namespace

int TLIBAppPrivRuleList(PTLIBCDLIST rules) {
  if (INVALID(!rules)) return -1;
  const PrivilegeDb db;
  return db ? Read(db.Get(), "SELECT * FROM AppPrivRule;", false, rules, kNothing) : -1;
}

int TLIBAppPrivRuleListByApp(const char *app, PTLIBCDLIST rules) {
  if (INVALID(!app || !rules)) return -1;
  const PrivilegeDb db;
  if (!db) return -1;
  return Read(db.Get(), "SELECT * FROM AppPrivRule WHERE App == @app;", false, rules,
              [app](sqlite3_stmt *query) { return sqlite3_bind_text(query, 1, app, -1, SQLITE_STATIC); });
}

int TLIBAppPrivRuleGet(sqlite3 *db, int type, uint32_t id, const char *app, int standard, PTLIBCDLIST rules) {
  // Type and standard are checked here because callers pass plain integers.
  if (INVALID(!db || !rules || type < 0 || type > APPPRIV_DEFAULT || standard < 0 || standard > 1)) return -1;
  // Without an app the rules for all applications of that ID are read. SQLite numbers the
  // parameters as they first appear: type 1, id 2, app 3.
  const char *query = app ? "SELECT * FROM AppPrivRule WHERE Type == @type AND ID == @id AND App == @app;"
                          : "SELECT * FROM AppPrivRule WHERE Type == @type AND ID == @id;";
  return Read(db, query, standard, rules, [=](sqlite3_stmt *prepared) {
    // The third bind is skipped for the shorter query, where SQLite would answer it with
    // SQLITE_RANGE.
    return sqlite3_bind_int64(prepared, 1, type) | sqlite3_bind_int64(prepared, 2, id) |
           (app ? sqlite3_bind_text(prepared, 3, app, -1, SQLITE_STATIC) : SQLITE_OK);
  });
}

int TLIBAppPrivRuleUserGet(const char *name, PTLIBCDLIST rules) {
  if (INVALID(!name || !rules)) return -1;
  const PrivilegeDb db;
  Owned<TEBOUSER, TEBOUserFree> user;
  if (!db) return -1;
  if (TEBOUserGet(name, Out(user)) < 0) return FAILED_BY("TEBOUserGet(%s) failed", name);
  // The 0 asks for the addresses as they were written, while the evaluation reads the standard
  // form.
  return TLIBAppPrivRuleGet(db.Get(), APPPRIV_USER, user->uid, nullptr, 0, rules);
}

int TLIBAppPrivRuleGroupGet(const char *name, PTLIBCDLIST rules) {
  if (INVALID(!name || !rules)) return -1;
  const PrivilegeDb db;
  Owned<TEBOGROUP, TEBOGroupFree> group;
  if (!db) return -1;
  if (TEBOGroupGet(name, Out(group)) < 0) return FAILED_BY("TEBOGroupGet(%s) failed", name);
  return TLIBAppPrivRuleGet(db.Get(), APPPRIV_GROUP, group->gid, nullptr, 0, rules);
}

int TLIBAppPrivRuleDefaultGet(PTLIBCDLIST rules) {
  if (INVALID(!rules)) return -1;
  const PrivilegeDb db;
  // The default rules are looked up under ID 0.
  return db ? TLIBAppPrivRuleGet(db.Get(), APPPRIV_DEFAULT, 0, nullptr, 0, rules) : -1;
}
