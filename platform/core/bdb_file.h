// How SQLite reaches the file of a key/value database.
#pragma once

#include <sqlite3.h>

#include "core_internal.h"

struct CloseSqlite {
  void operator()(sqlite3 *sqlite) const { sqlite3_close(sqlite); }
};
using Sqlite = std::unique_ptr<sqlite3, CloseSqlite>;

// Opens the database in a file. Changes are whole, whenever their writer dies; durable ones also survive a power failure.
//
// SQLite's own way puts a journal beside the file. In /tmp, where everybody can leave one, it would have to be trusted; a
// process that has given up its rights since it opened the file could not make it; and when a database is replaced while
// others have the old one open, it would be taken for the new one's. Here a change needs nothing but the file itself, and
// a fifth of the system calls.
Sqlite OpenSqlite(Fd fd, const struct stat &status, bool writable, bool durable);

// What a database was at the last call that read it, or when it was opened: another state means that somebody has changed it.
struct DatabaseState {
  dev_t device;
  ino_t file;
  int64_t changed;  // the file's change time, which is too coarse to tell two changes in a row
  uint32_t changes;

  bool operator==(const DatabaseState &) const = default;
};
DatabaseState StateOf(sqlite3 *sqlite);

// Opening takes SQLite ten times as long as reading a record. So a connection without a file is kept, and takes the file of
// another database: they have the same tables. It keeps neither rights nor records of the last one.
void GiveUpFile(sqlite3 *sqlite);
bool TakeFile(sqlite3 *sqlite, Fd &fd, const struct stat &status, bool durable);  // false: it is no such database
