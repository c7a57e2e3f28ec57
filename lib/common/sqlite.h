// Databases that others write, too.
#pragma once

#include <sqlite3.h>

#include "common/owned.h"

using Sqlite = Owned<sqlite3, sqlite3_close>;
using SqliteStatement = Owned<sqlite3_stmt, sqlite3_finalize>;

// Opens a database to read it; never makes an empty one, which others would take for a real one. Ask sqlite3_errmsg why
// it can't be used.
inline Sqlite OpenToRead(const char *path, int *result) {
  Sqlite database;
  *result = sqlite3_open_v2(path, Out(database), SQLITE_OPEN_READONLY, nullptr);
  if (database) sqlite3_busy_timeout(database.get(), 5000);
  return database;
}

// The same for one that is never changed, but replaced as a whole: locks and a look for journals would take twice the time
// of the question. Its path has none of the characters that a URI takes for its own.
inline Sqlite OpenUnchanging(const std::string &path, int *result) {
  Sqlite database;
  *result = sqlite3_open_v2(("file:" + path + "?immutable=1").c_str(), Out(database),
                            SQLITE_OPEN_READONLY | SQLITE_OPEN_URI | SQLITE_OPEN_NOMUTEX, nullptr);
  return database;
}

inline SqliteStatement Prepare(sqlite3 *database, const std::string &sql) {
  SqliteStatement statement;
  sqlite3_prepare_v2(database, sql.c_str(), static_cast<int>(sql.size()), Out(statement), nullptr);
  return statement;
}
inline void Bind(const SqliteStatement &statement, int parameter, std::string_view text) {
  sqlite3_bind_text(statement.get(), parameter, text.data(), static_cast<int>(text.size()), SQLITE_TRANSIENT);
}
inline const char *TextOf(const SqliteStatement &statement, int column) {
  const auto *text = reinterpret_cast<const char *>(sqlite3_column_text(statement.get(), column));
  return text ? text : "";
}
// A text within a statement: a table's name in double quotes, or a value in single ones.
inline std::string Quoted(std::string_view text, char quote) {
  std::string quoted(1, quote);
  for (const char letter : text) quoted.append(letter == quote ? 2 : 1, letter);
  return quoted + quote;
}
inline std::string TableName(std::string_view name) { return Quoted(name, '"'); }
