// Who may use which application: rules and their database, given back with their scope.
#pragma once

#include <tebosdk/apppriv.h>

#include "common/common.h"

using PrivilegeRule = Owned<APPPRIV_RULE, TLIBAppPrivRuleFree>;
using PrivilegeRules = Owned<TLIBDLIST, TLIBCDListFree>;

inline constexpr char kEverywhere[] = "0.0.0.0";

// "admin" may use everything and "guest" nothing: no rule is asked about them.
inline bool IsAdmin(const char *user) { return strcasecmp(user, "admin") == 0; }
inline bool IsGuest(const char *user) { return strcasecmp(user, "guest") == 0; }

// The open database. SQLite makes and reads a journal next to it at any time: so the caller is root as long.
class PrivilegeDb {
 public:
  explicit PrivilegeDb(Place caller = Here()) {
    if (TEBOAppPrivDbOpen(&db_) < 0) LogLineWithRecord(LOG_ERR, caller.file, caller.line, "TEBOAppPrivDbOpen failed.");
  }
  ~PrivilegeDb() { TEBOAppPrivDBClose(db_); }
  PrivilegeDb(const PrivilegeDb &) = delete;
  PrivilegeDb &operator=(const PrivilegeDb &) = delete;
  explicit operator bool() const { return db_ != nullptr; }  // false: recorded
  sqlite3 *Get() const { return db_; }

 private:
  const AsRoot root_;
  sqlite3 *db_ = nullptr;
};

// The rules of an account that gets another number go with it. 0 or -1.
int MoveRules(int type, uint32_t from, uint32_t to);

// Whether a local account has the number that a directory or a domain has given to one of its own. Rules go by it.
bool IsLocalNumber(int type, uint32_t id);

// Appends the rules that decide about a user: his own, then those of his groups, then those for everybody. Of one
// application, or of all for NULL; standard: 1 gives the addresses in full. 0 or -1.
int RulesAbout(const char *user, const char *app, int standard, PTLIBCDLIST rules, Place caller = Here());
