#pragma once

#include <sqlite3.h>

#include "common/accounts/privileges.h"

// kEverywhere in full.
inline constexpr char kAnyAddress[] = "0000:0000:0000:0000:0000:FFFF:0000:0000";

// Makes a change between the stages of its plug-ins, who hear which users it is about. What the change gives; or -1 when it
// could not begin.
int ChangeAndTell(PTLIBCDLIST rules, bool deletes, int (*change)(PTLIBCDLIST rules), Place caller = Here());

// Runs a change of the database: 0; -1 when it gives less than 0 or can't be kept, and the database is as it was.
template <class Change>
int AllOrNone(sqlite3 *db, const Change &change, Place caller = Here()) {
  const auto run = [&](const char *statement) {
    if (sqlite3_exec(db, statement, nullptr, nullptr, nullptr) == SQLITE_OK) return true;
    return FAIL_AT(caller, kErrCommand, "%s failed: %s", statement, sqlite3_errmsg(db)), false;
  };
  if (!run("BEGIN")) return -1;
  if (change() >= 0 && run("COMMIT")) return 0;
  const KeepRecord keep;
  if (!sqlite3_get_autocommit(db)) run("ROLLBACK");  // a full disk has done so itself
  return -1;
}

// After a deletion. The database is as good without it.
inline void GiveRoomBack(sqlite3 *db) { sqlite3_exec(db, "VACUUM", nullptr, nullptr, nullptr); }
