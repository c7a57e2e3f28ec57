/*
 * Keeps the application privilege rules in a SQLite database. A rule on its way in is first
 * flattened by TEBOAppPrivRecordAlloc into a record of plain strings, which TEBOAppPrivDbSet then
 * writes as one row. The unique index over type, ID and app allows one row for each such triple,
 * and storing relies on it to replace an older rule. A handle from TEBOAppPrivDbOpen belongs to
 * the caller until TEBOAppPrivDBClose.
 */
#include "common/common.h"

#include "apppriv/apppriv_internal.h"

#include "common/sqlite.h"

namespace {

constexpr char kPath[] = "/etc/teboappprivilege.db";

// Executed at every opening: a process that is killed after the first one would leave a database without its table.
constexpr char kSchema[] =
    "BEGIN;CREATE TABLE IF NOT EXISTS AppPrivRule(Type INTEGER,ID INTEGER,App varchar(50),AllowIP TEXT,AllowIPStd "
    "TEXT,DenyIP TEXT,DenyIPStd TEXT);CREATE UNIQUE INDEX IF NOT EXISTS type_id_app_idx ON AppPrivRule(Type, ID, "
    "App);COMMIT;";

}  // namespace

int TEBOAppPrivDbOpen(sqlite3 **db) {
  if (INVALID(!db)) return -1;
  *db = nullptr;
  // Asked before the open, because opening with SQLITE_OPEN_CREATE makes the file and a new
  // database would then look like an old one. Owner and mode are set for a new file only.
  const bool existed = access(kPath, F_OK) == 0;
  const AsRoot root;
  // Without root the database is opened for reading only, so a missing file is an error and the
  // schema is not run.
  const int flags = root ? SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE : SQLITE_OPEN_READONLY;
  Sqlite opened;
  if (sqlite3_open_v2(kPath, Out(opened), flags, nullptr) != SQLITE_OK)
    return FAIL(kErrOpen, "TEBOAppPrivDbOpen: %s.", sqlite3_errmsg(opened.get()));
  sqlite3_busy_timeout(opened.get(), 3000);
  if (root && !existed && (chown(kPath, 0, 0) != 0 || chmod(kPath, 0644) != 0))
    return FAIL(kErrCommand, "Failed to change the mode of %s, errno=%m", kPath);
  if (root && sqlite3_exec(opened.get(), kSchema, nullptr, nullptr, nullptr) != SQLITE_OK)
    return FAIL(kErrCommand, "TEBOAppPrivDbOpen: Fail to create TAble: %s.", sqlite3_errmsg(opened.get()));
  *db = opened.release();
  return 0;
}

void TEBOAppPrivDBClose(sqlite3 *db) { sqlite3_close(db); }

int TEBOAppPrivDbSet(sqlite3 *db, const APPPRIV_RECORD *record) {
  // Each list comes in two forms that must be both there or both absent: allowIP without
  // allowIPStd gives false != true and is refused. At least one pair is needed.
  if (INVALID(!db || !record || record->type < 0 || record->type > APPPRIV_DEFAULT || !record->app ||
              !record->allowIP != !record->allowIPStd || !record->denyIP != !record->denyIPStd ||
              (!record->allowIP && !record->denyIP)))
    return -1;
  const auto statement = Prepare(db, "REPLACE INTO AppPrivRule VALUES(?, ?, ?, ?, ?, ?, ?);");
  if (!statement) return FAIL(kErrBadParameter, "sqlite3_prepare_v2 error: %s.", sqlite3_errmsg(db));
  // SQLITE_OK is 0, so the combined result stays 0 only when each bind succeeded.
  int result =
      sqlite3_bind_int64(statement.get(), 1, record->type) | sqlite3_bind_int64(statement.get(), 2, record->id);
  int column = 3;
  // The order is that of the table's columns, 3 to 7. SQLite does not copy SQLITE_STATIC text, so
  // the record has to outlive the statement.
  for (const char *text : {record->app, record->allowIP, record->allowIPStd, record->denyIP, record->denyIPStd})
    result |= sqlite3_bind_text(statement.get(), column++, text, -1, SQLITE_STATIC);  // NULL for no text
  if (result == SQLITE_OK && sqlite3_step(statement.get()) == SQLITE_DONE) return 0;
  return FAIL(kErrCommand, "Failed to store a rule: %s", sqlite3_errmsg(db));
}

APPPRIV_RECORD *TEBOAppPrivRecordAlloc(const APPPRIV_RULE *rule) {
  if (TEBOAppPrivRuleCheck(rule) < 0) return RECORD(kErrBadParameter);
  Owned<APPPRIV_RECORD, TEBOAppPrivRecordFree> record(static_cast<APPPRIV_RECORD *>(calloc(1, sizeof(APPPRIV_RECORD))));
  if (!record) return RECORD(kErrFailure);
  record->type = rule->type;
  record->id = rule->id;
  record->app = strdup(rule->app);
  if (!record->app) return RECORD(kErrFailure);
  // On failure the owned record frees the strings made so far; calloc left the others null.
  if (convertIPListToStr(rule->allow, &record->allowIP, &record->allowIPStd) < 0 ||
      convertIPListToStr(rule->deny, &record->denyIP, &record->denyIPStd) < 0)
    return FAILED_BY("convertIPListToStr failed");
  return record.release();
}

void TEBOAppPrivRecordFree(APPPRIV_RECORD *record) {
  if (!record) return;
  for (char *text : {record->app, record->allowIP, record->allowIPStd, record->denyIP, record->denyIPStd}) free(text);
  free(record);
}
