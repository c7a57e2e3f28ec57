#include "common/common.h"

#include "common/sqlite.h"
#include "domainlist/domainlist_internal.h"

int WinsDBCheckDomainUserExist(sqlite3 *database, const char *name, char *realName, int size) {
  if (INVALID(!database || !name || !realName || size <= 0)) return -1;
  const char *end = strchr(name, '\\');
  if (!end) return 0;
  const auto query =
      Prepare(database, "SELECT Name FROM " + TableName({name, end}) + " WHERE Name = ?1 COLLATE NOCASE");
  if (query) Bind(query, 1, name);
  const int result = query ? sqlite3_step(query.get()) : SQLITE_ERROR;
  if (result == SQLITE_DONE) return RECORD(kErrNoSuchUser), 0;
  if (result != SQLITE_ROW) return FAIL(kErrQuery, "get table error: %s", sqlite3_errmsg(database)), 0;
  return CopyText(realName, static_cast<size_t>(size), TextOf(query, 0)) ? 1 : (RECORD(kErrFailure), 0);
}
