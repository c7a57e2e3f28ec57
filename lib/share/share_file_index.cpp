/*
 * Turns the file index of a share on and off, and tells where its database and queue lie. Both
 * paths come from StreamPath, which derives them from the share's folder. Turning on puts a fresh,
 * empty database in place before the indexer hears of the share; turning off notifies first and
 * removes the files afterwards.
 */
#include "common/common.h"

#include <tebosdk/ea.h>
#include <tebosdk/index.h>

#include "common/sqlite.h"
#include "common/tree.h"
#include "share/share_internal.h"

namespace {

constexpr char kDatabase[] = "TEBO@.fileindexdb", kQueue[] = "TEBO@file_index_queue";
constexpr char kSchema[] = "/usr/tebo/etc.defaults/fileindex.sql";

// Returns the length of the path in `buffer`, or -1 when the share can't be read or the path can't
// be made.
int StreamPath(const char *name, const char *stream, char *buffer, int size) {
  Share share;
  if (TEBOShareGet(name, Out(share)) < 0 || TEBOEAPath(EA_LAYOUT_FOLDER, share->szPath, stream, buffer, size, 0) < 0)
    return -1;
  return static_cast<int>(strlen(buffer));
}

// Makes an empty database. Its folder is open to users: what they may have put in its place is not opened.
int MakeDatabase(const std::string &path) {
  const auto schema = ReadFile(kSchema);
  if (!schema) return FAIL(kErrRead, "Failed to read %s, errno=%m", kSchema);
  Sqlite database;
  sqlite3_int64 size = 0;
  if (sqlite3_open(":memory:", Out(database)) != SQLITE_OK ||
      sqlite3_exec(database.get(), schema->c_str(), nullptr, nullptr, nullptr) != SQLITE_OK)
    return FAIL(kErrCommand, "Failed to make %s: %s", path.c_str(), sqlite3_errmsg(database.get()));
  // With flags of 0 SQLite returns a copy in memory of its own, which sqlite3_free must release.
  const Owned<unsigned char, sqlite3_free> bytes(sqlite3_serialize(database.get(), "main", &size, 0));
  if (!bytes) return RECORD(kErrNoMemory);
  // The image of a database has zero bytes in it, so its length must come from `size`.
  const std::string_view content(reinterpret_cast<const char *>(bytes.get()), static_cast<size_t>(size));
  const int code = ReplaceFile(path, content, 0777, Links::kReplace);
  return code ? FAIL(code, "Failed to write %s, errno=%m", path.c_str()) : 0;
}

int TurnOn(const TEBOSHARE &share, const std::string &database) {
  const std::string folder = database.substr(0, database.rfind('/'));
  struct stat status;
  // lstat doesn't follow a link: a link to a folder counts as no folder here, and is itself
  // removed before a real one is made.
  if (lstat(folder.c_str(), &status) != 0 || !S_ISDIR(status.st_mode)) {
    unlink(folder.c_str());
    if (TEBOEAMKDir(1, folder.c_str()) < 0) return -1;
  }
  // SQLite would take a leftover journal for an unfinished change and roll it back into the new
  // database.
  unlink((database + "-journal").c_str());  // of the database that was there
  if (MakeDatabase(database) < 0) return -1;
  // The database is in place by now, so the results of these two calls don't count.
  TLIBTeboFileIndexAdd(share.szPath, nullptr, INDEX_REBUILD);
  TLIBTeboFileIndexNotify(share.szName, 0);
  return 0;
}

}  // namespace

int TEBOShareFileIndexIsEnabled(const char *name) {
  if (INVALID(!name)) return -1;
  Share share;
  // A share that can't be read gives 0, like one without an index.
  return TEBOShareGet(name, Out(share)) == 0 && share->status & SHARE_FILE_INDEX;
}

int TEBOShareFileIndexDBPathGet(const char *name, char *path, int size) {
  if (INVALID(!name || !path || size < 1)) return -1;
  return StreamPath(name, kDatabase, path, size);
}

int TEBOShareFileIndexQueuePathGet(const char *name, char *path, int size) {
  if (INVALID(!name || !path || size < 1)) return -1;
  return StreamPath(name, kQueue, path, size);
}

// A mode of 1 turns the index on, any other value turns it off.
int TEBOShareFileIndexSet(int mode, const char *name) {
  const AsRoot root;
  if (INVALID(!name)) return -1;
  if (!TEBOFileIndexIsSupport()) return RECORD(kErrModelLacks);
  Share share;
  if (TEBOShareGet(name, Out(share)) < 0) return -1;
  const std::string_view folder = share->szPath;
  if (folder.starts_with("/volumeUSB") || folder.starts_with("/volumeSATA")) return -1;
  char database[PATH_MAX], queue[PATH_MAX];
  // Both paths must be known before anything is changed, even for turning on, which needs the
  // database's alone.
  if (TEBOShareFileIndexDBPathGet(name, database, sizeof database) < 0 ||
      TEBOShareFileIndexQueuePathGet(name, queue, sizeof queue) < 0)
    return -1;
  if (mode == 1) return TurnOn(*share, database);
  TLIBTeboFileIndexNotify(name, 1);
  for (const std::string &path :
       {std::string(database), database + std::string("-journal"), std::string(queue), queue + std::string(".tmp")})
    RemoveTree(path);
  // Files that were missing or couldn't be removed don't make this fail.
  return 0;
}
