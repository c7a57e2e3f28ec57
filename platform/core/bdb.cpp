/*
 * Keeps byte keys and values in an SQLite database, together with the times of source files, by
 * which a caller learns whether to rebuild. Statements run through a short-lived Query, so that
 * their locks end with it, except while a newly created file is loading: that one transaction
 * lasts until the close commits it. Other closed connections wait in a list, and a later open
 * without O_CREAT can give one of them its file. The cursor reads ahead in batches, which a set or
 * delete through the same handle drops.
 */
#include "bdb_file.h"

namespace {

enum { kGet, kSet, kDelete, kNext, kLast, kSetSource, kSources, kStatements };

// In the order of the enum above, whose values are the indexes here and in TLIBBDB::statements.
constexpr const char *kSql[kStatements] = {
    "SELECT value FROM records WHERE key = ?1",
    "INSERT INTO records VALUES (?1, ?2) ON CONFLICT (key) DO UPDATE SET value = excluded.value",
    "DELETE FROM records WHERE key = ?1",
    "SELECT key, value FROM records WHERE key > ?1 ORDER BY key LIMIT 64",
    "SELECT key, value FROM records ORDER BY key DESC LIMIT 1",
    "REPLACE INTO sources VALUES (?1, ?2)",
    "SELECT path, modified FROM sources",
};

// Two tables and their root page: never less than the 8192 bytes below which a file counts as damaged.
constexpr char kSchema[] =
    "BEGIN IMMEDIATE;"
    "CREATE TABLE IF NOT EXISTS records (key BLOB PRIMARY KEY, value BLOB NOT NULL) WITHOUT ROWID;"
    "CREATE TABLE IF NOT EXISTS sources (path TEXT PRIMARY KEY, modified INTEGER NOT NULL) WITHOUT ROWID;"
    "COMMIT";

struct Finalize {
  void operator()(sqlite3_stmt *statement) const { sqlite3_finalize(statement); }
};

}  // namespace

// Members go in reverse order, so the statements are finalized before the connection that they
// belong to is closed.
struct TLIBBDB {
  Sqlite sqlite;
  std::unique_ptr<sqlite3_stmt, Finalize> statements[kStatements];  // each prepared when it is first needed
  bool isWritable = false, isLoading = false;
  int cursor = TLIBC_BDB_FIRST;
  std::string position;  // the key that the cursor read last: records may come and go between its reads
  std::vector<std::pair<std::string, std::string>> ahead;  // the next records, the last one first, until one changes
  std::vector<std::pair<std::string, int64_t>> sources;    // files and their times, as they were read in this state:
  DatabaseState sourcesState = {};
  bool areSourcesKnown = false;  // true from the opening to the first question
};

namespace {

// Null when the statement can't be compiled, for instance because its table is missing. Nothing is
// kept then, and the next call tries again.
sqlite3_stmt *Prepare(PTLIBCBDB db, int which) {
  auto &kept = db->statements[which];
  if (!kept) {
    sqlite3_stmt *statement = nullptr;
    sqlite3_prepare_v3(db->sqlite.get(), kSql[which], -1, SQLITE_PREPARE_PERSISTENT, &statement, nullptr);
    kept.reset(statement);
  }
  return kept.get();
}

// One run of a statement. No lock outlives it.
class Query {
 public:
  Query(PTLIBCBDB db, int which) : statement_(Prepare(db, which)) {}
  // The reset ends the statement's transaction, but leaves its parameters bound to memory that may
  // be gone. So bind all of them anew before the first Step.
  ~Query() { sqlite3_reset(statement_); }
  Query(const Query &) = delete;
  Query &operator=(const Query &) = delete;

  // SQLite doesn't copy the bytes: they must stay unchanged until the last Step.
  void Bind(int parameter, const void *bytes, int length) {
    sqlite3_bind_blob(statement_, parameter, bytes, length, SQLITE_STATIC);
  }
  void Bind(int parameter, const char *text) { sqlite3_bind_text(statement_, parameter, text, -1, SQLITE_STATIC); }
  void Bind(int parameter, int64_t number) { sqlite3_bind_int64(statement_, parameter, number); }
  int Step() { return sqlite3_step(statement_); }

  const char *Text(int column) { return reinterpret_cast<const char *>(sqlite3_column_text(statement_, column)); }
  int64_t Number(int column) { return sqlite3_column_int64(statement_, column); }
  std::string_view Bytes(int column) {
    // An empty blob comes as a null pointer, hence the "". The view holds only until the next Step
    // or the end of the Query.
    const auto *bytes = static_cast<const char *>(sqlite3_column_blob(statement_, column));
    return {bytes ? bytes : "", static_cast<size_t>(sqlite3_column_bytes(statement_, column))};
  }

 private:
  sqlite3_stmt *statement_;
};

// Copies bytes into a heap buffer, with a NUL behind them for those who take them for a text.
int Give(std::string_view bytes, void **buffer, int *length) {
  // *buffer must be null or come from malloc. When this fails, the old block is still the
  // caller's. Five bytes take a block of six, and the length given back is 5.
  auto *grown = static_cast<char *>(realloc(*buffer, bytes.size() + 1));
  if (!grown) return RECORD(TLIBC_ERR_NO_MEMORY);
  grown[bytes.copy(grown, bytes.size())] = '\0';
  *buffer = grown;
  *length = static_cast<int>(bytes.size());
  return 0;
}

// No key is empty, so an empty position comes before all of them in the cursor's query.
bool IsKey(const void *key, int length) { return key && length > 0; }

// Time stamps are only compared for equality.
int64_t ModifyTime(const char *path) {
  struct stat status;
  // A file that can't be examined has the time 0: if it was missing when recorded and still is,
  // that counts as unchanged.
  return stat(path, &status) == 0 ? status.st_mtim.tv_sec * INT64_C(1000000000) + status.st_mtim.tv_nsec : 0;
}

int SetSource(PTLIBCBDB db, const char *path, int64_t modified) {
  // The list in memory lacks this entry, so the next question must read the table.
  db->areSourcesKnown = false;
  Query query(db, kSetSource);
  query.Bind(1, path);
  query.Bind(2, modified);
  return query.Step() == SQLITE_DONE ? 0 : RECORD(TLIBC_ERR_WRITE);
}

// Closed databases whose connections can be used again.
std::vector<std::unique_ptr<TLIBBDB>> &Idle() {
  static std::vector<std::unique_ptr<TLIBBDB>> idle;
  return idle;
}

// Prefers the connection that last read the sources of this very file, else takes the first that
// is as writable. When null comes back, fd is still open for the caller to use.
std::unique_ptr<TLIBBDB> OpenAgain(Fd &fd, const struct stat &status, bool writable, bool durable) {
  auto &idle = Idle();
  auto found = idle.end();
  for (auto each = idle.begin(); each != idle.end(); ++each) {
    if ((*each)->isWritable != writable) continue;
    const bool knowsFile = (*each)->sourcesState.file == status.st_ino;
    if (found == idle.end() || knowsFile) found = each;
    if (knowsFile) break;
  }
  if (found == idle.end() || !TakeFile((*found)->sqlite.get(), fd, status, durable)) return nullptr;
  auto db = std::move(*found);
  idle.erase(found);
  // Same file, change time and change counter: the list read before the last close still holds,
  // and the first question needs no query.
  db->areSourcesKnown = StateOf(db->sqlite.get()) == db->sourcesState;
  return db;
}

void KeepIdle(std::unique_ptr<TLIBBDB> db) {
  constexpr size_t kMost = 8;
  // With eight waiting, the ninth is closed for good as db goes out of scope.
  if (Idle().size() == kMost) return;
  GiveUpFile(db->sqlite.get());
  db->cursor = TLIBC_BDB_FIRST;
  db->position.clear();
  db->ahead.clear();
  Idle().push_back(std::move(db));
}

}  // namespace

PTLIBCBDB TLIBCBdbOpen(const char *path, int flags, int) {
  if (!path || !*path) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  // In /tmp everybody may leave files and links, and what is kept there is for nobody else.
  const bool temporary = std::string_view(path).starts_with("/tmp/");
  Fd fd = Open(path, flags | (temporary ? O_NOFOLLOW : 0), temporary ? 0600 : 0644);
  struct stat status;
  if (!fd || fstat(fd.Get(), &status) != 0 || (temporary && status.st_uid != 0 && status.st_uid != geteuid()))
    return RECORD(TLIBC_ERR_OPEN);
  const bool writable = (flags & O_ACCMODE) != O_RDONLY;
  // With O_CREAT the tables may have to be made first, which takes a new connection.
  if (!(flags & O_CREAT))
    if (auto known = OpenAgain(fd, status, writable, !temporary)) return known.release();
  auto db = std::make_unique<TLIBBDB>();
  db->isWritable = writable;
  db->sqlite = OpenSqlite(std::move(fd), status, writable, !temporary);
  // A failure shows below, where kGet can't be prepared without its table.
  if (db->sqlite && (flags & O_CREAT)) sqlite3_exec(db->sqlite.get(), kSchema, nullptr, nullptr, nullptr);
  // A file that nobody else knows yet gets all its records at once.
  db->isLoading = db->sqlite && (flags & O_CREAT) && (flags & O_EXCL) &&
                  sqlite3_exec(db->sqlite.get(), "BEGIN IMMEDIATE", nullptr, nullptr, nullptr) == SQLITE_OK;
  if (!db->sqlite || !Prepare(db.get(), kGet)) {  // that file is no database, or there was no room to make it one
    struct stat now;
    // Only a file that this call created may be removed, and only while the path still leads to
    // it.
    const bool isOurs = flags & O_CREAT && flags & O_EXCL && lstat(path, &now) == 0 && now.st_ino == status.st_ino;
    if (isOurs) unlink(path);
    return RECORD(TLIBC_ERR_OPEN);
  }
  return db.release();
}

int TLIBCBdbClose(PTLIBCBDB db) {
  if (!db) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  std::unique_ptr<TLIBBDB> owner(db);
  // A loading connection isn't kept for reuse: it is committed and closed. The handle is gone even
  // when the commit fails.
  if (!db->isLoading) return KeepIdle(std::move(owner)), 0;
  return sqlite3_exec(db->sqlite.get(), "COMMIT", nullptr, nullptr, nullptr) == SQLITE_OK ? 0 : RECORD(TLIBC_ERR_WRITE);
}

void TLIBCBdbFree(void *buffer) { free(buffer); }

int TLIBCBdbGet(PTLIBCBDB db, const void *key, int keyLength, void **value, int *valueLength) {
  if (!db || !IsKey(key, keyLength) || !value || !valueLength) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  Query query(db, kGet);
  query.Bind(1, key, keyLength);
  const int step = query.Step();
  if (step != SQLITE_ROW) return RECORD(step == SQLITE_DONE ? TLIBC_ERR_KEY_ABSENT : TLIBC_ERR_READ);
  // Starts from null, so whatever *value held is neither reused nor freed; on failure it stays as
  // it was.
  void *fresh = nullptr;
  if (Give(query.Bytes(0), &fresh, valueLength) < 0) return -1;
  *value = fresh;
  return 0;
}

int TLIBCBdbSet(PTLIBCBDB db, const void *key, int keyLength, const void *value, int valueLength) {
  if (!db || !IsKey(key, keyLength) || !value || valueLength < 0) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  // The records read ahead may be out of date now. The position stays, so a walk goes on behind
  // the key it gave last.
  db->ahead.clear();
  Query query(db, kSet);
  query.Bind(1, key, keyLength);
  query.Bind(2, value, valueLength);
  return query.Step() == SQLITE_DONE ? 0 : RECORD(TLIBC_ERR_WRITE);
}

int TLIBCBdbDelete(PTLIBCBDB db, const void *key, int keyLength) {
  if (!db || !IsKey(key, keyLength)) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  db->ahead.clear();
  Query query(db, kDelete);
  query.Bind(1, key, keyLength);
  if (query.Step() != SQLITE_DONE) return RECORD(TLIBC_ERR_WRITE);
  // Deleting an absent key succeeds in SQL; only the count of changed rows tells.
  return sqlite3_changes(db->sqlite.get()) > 0 ? 0 : RECORD(TLIBC_ERR_KEY_ABSENT);
}

int TLIBCBdbCursorSetType(PTLIBCBDB db, int type) {
  if (!db || type < TLIBC_BDB_FIRST || type > TLIBC_BDB_NEXT) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  db->cursor = type;
  return 0;
}

// Unlike TLIBCBdbGet, this reuses the caller's buffers: *key and *value must be null or come from
// malloc.
int TLIBCBdbCursorGet(PTLIBCBDB db, int, void **key, int *keyLength, void **value, int *valueLength) {
  if (!db || !key || !keyLength || !value || !valueLength) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  if (db->cursor != TLIBC_BDB_NEXT) db->ahead.clear();
  if (db->cursor == TLIBC_BDB_FIRST) db->position.clear();
  // One query fetches up to 64 records. A walk over 100 takes 64, then 36, and a third query finds
  // nothing and reports the end.
  if (db->ahead.empty()) {
    Query query(db, db->cursor == TLIBC_BDB_LAST ? kLast : kNext);
    // An empty string still has a non-null address, so this binds an empty blob. A null would
    // become NULL, which no key compares greater than.
    if (db->cursor != TLIBC_BDB_LAST) query.Bind(1, db->position.data(), static_cast<int>(db->position.size()));
    int step;
    bool isInOrder = true;  // else the file is damaged, and a walk might never end
    while ((step = query.Step()) == SQLITE_ROW) {
      const std::string_view last = db->ahead.empty() ? db->position : db->ahead.back().first;
      // Both SQLite and string_view compare the bytes as unsigned, so keys must rise strictly,
      // across batches too.
      isInOrder = isInOrder && (db->cursor == TLIBC_BDB_LAST || query.Bytes(0) > last);
      db->ahead.emplace_back(query.Bytes(0), query.Bytes(1));
    }
    if (step != SQLITE_DONE || !isInOrder) return db->ahead.clear(), RECORD(TLIBC_ERR_READ);
    if (db->ahead.empty()) return RECORD(TLIBC_ERR_DATABASE_END);
    // Now the next record is at the back, where taking it moves no others.
    std::reverse(db->ahead.begin(), db->ahead.end());
  }
  const auto &[nextKey, nextValue] = db->ahead.back();
  if (Give(nextKey, key, keyLength) < 0 || Give(nextValue, value, valueLength) < 0) return -1;
  // Only after both copies worked, so a failed call can be repeated without skipping a record.
  // nextKey refers into ahead and must be copied before the pop.
  db->position = nextKey;
  db->ahead.pop_back();
  db->cursor = TLIBC_BDB_NEXT;
  return 0;
}

int TLIBCBdbConfSyncTimeSet(PTLIBCBDB db, time_t modified) {
  // The empty path stands for the configuration. TLIBCBdbFileSyncTimeSet refuses it, so no file
  // can take its place.
  return db ? SetSource(db, "", modified) : RECORD(TLIBC_ERR_BAD_PARAMETER);
}

int TLIBCBdbFileSyncTimeSet(PTLIBCBDB db, const char *path) {
  if (!db || !path || !*path) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  return SetSource(db, path, ModifyTime(path));
}

int TLIBCBdbIsNeedToRebuild(PTLIBCBDB db, time_t modified) {
  if (!db) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  // The list kept from before the opening serves one question; later ones read the table again, as
  // others may have changed it.
  if (!std::exchange(db->areSourcesKnown, false)) {
    db->sources.clear();
    // If the read fails halfway, this state matches no file, and the partial list isn't taken for
    // a whole one later.
    db->sourcesState = {};
    Query query(db, kSources);
    int step;
    while ((step = query.Step()) == SQLITE_ROW) db->sources.emplace_back(query.Text(0), query.Number(1));
    if (step != SQLITE_DONE) return RECORD(TLIBC_ERR_READ);
    db->sourcesState = StateOf(db->sqlite.get());
  }
  bool known = false;
  for (const auto &[path, time] : db->sources) {
    if (time != (path.empty() ? modified : ModifyTime(path.c_str()))) return 1;
    known = known || path.empty();
  }
  // Without a configuration time a rebuild is due, even if all files match.
  return !known;
}
