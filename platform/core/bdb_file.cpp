#include "bdb_file.h"

#include <new>

#include "base/as_root.h"
#include "base/lock_file.h"
#include "base/pause.h"

namespace {

constexpr int kPage = 4096;

struct Page {
  int64_t place;  // in the file
  char bytes[kPage];
};

// Where only root changes a database, its processes lock here, each database a place of its own: nobody else can open it.
constexpr char kRootsDatabases[] = "/run/tebosdk.databases.lock";
constexpr int64_t kPatience = 1'000'000;  // microseconds

// The same for all databases that are open.
using RootsLocks = std::shared_ptr<const Fd>;

struct DatabaseFile : sqlite3_file {
  Fd fd;
  RootsLocks roots;
  off_t place;  // in the file of root's locks
  bool writable, durable;
  bool locked = false;
  int64_t patience = kPatience;  // with readers who are not root
  DatabaseState state = {};
  // While it is locked:
  bool alone = false;              // no reader can see a change half done
  char header[kPage] = {};         // its first page
  int64_t size = 0;                // of the database: a log may follow it in the file
  std::vector<Page> changed = {};  // by the running change, and not in their places yet
};

DatabaseFile &Of(sqlite3_file *file) { return *static_cast<DatabaseFile *>(file); }

Page *FindChanged(DatabaseFile &file, int64_t place) {
  for (Page &page : file.changed)
    if (page.place == place) return &page;
  return nullptr;
}

int64_t SizeIn(const char *header) {
  int64_t pages = 0;
  for (int i = 28; i < 32; i++) pages = pages << 8 | static_cast<unsigned char>(header[i]);
  return pages * kPage;
}

bool ReadHeader(DatabaseFile &file) {
  const Page *first = FindChanged(file, 0);
  memset(file.header, 0, sizeof file.header);  // of an empty file
  if (first) memcpy(file.header, first->bytes, sizeof file.header);
  if (!first && pread(file.fd.Get(), file.header, sizeof file.header, 0) < 0) return false;
  file.size = SizeIn(file.header);
  return true;
}

DatabaseState State(const struct stat &status, const char *header) {
  DatabaseState state = {status.st_dev, status.st_ino,
                         status.st_ctim.tv_sec * INT64_C(1000000000) + status.st_ctim.tv_nsec, 0};
  memcpy(&state.changes, header + 24, sizeof state.changes);
  return state;
}

bool Sync(const DatabaseFile &file) { return !file.durable || fdatasync(file.fd.Get()) == 0; }

// Pages that change together are first written as a log behind the database, with this mark as the last bytes of the
// file. Then they go to their places, and the log is cut off. The next process that finds a whole log finishes the
// change that its writer was killed at. Without a mark the length of a file is a multiple of the page size.
struct Mark {
  int64_t start;
  uint64_t sum;
};

uint64_t Sum(std::string_view log) {
  uint64_t sum = 1;
  for (uint64_t word; log.size() >= sizeof word; log.remove_prefix(sizeof word)) {
    memcpy(&word, log.data(), sizeof word);
    sum = (sum ^ word) * 0x9E3779B97F4A7C15;
    sum ^= sum >> 32;
  }
  return sum;
}

bool WriteLog(const DatabaseFile &file) {
  const int fd = file.fd.Get();
  const int64_t oldSize = SizeIn(file.header);
  // A killed writer may have left a part of a log. And once this one stands, nothing must fail for want of room.
  if (ftruncate(fd, oldSize) != 0) return false;
  if (file.size > oldSize && fallocate(fd, FALLOC_FL_KEEP_SIZE, oldSize, file.size - oldSize) != 0 &&
      errno != EOPNOTSUPP)
    return false;
  std::string log(reinterpret_cast<const char *>(file.changed.data()), file.changed.size() * sizeof(Page));
  log.resize((log.size() + kPage - 1) / kPage * kPage);
  const Mark mark = {file.size, Sum(log)};
  log.append(reinterpret_cast<const char *>(&mark), sizeof mark);
  return pwrite(fd, log.data(), log.size(), file.size) == static_cast<ssize_t>(log.size()) && Sync(file);
}

// Takes the pages of a whole log, if the file ends in one, as if they had just been changed.
bool ReadLog(DatabaseFile &file, int64_t fileSize) {
  Mark mark;
  const int64_t end = fileSize - static_cast<int64_t>(sizeof mark);
  if (end % kPage != 0 || pread(file.fd.Get(), &mark, sizeof mark, end) != sizeof mark) return false;
  if (mark.start < 0 || mark.start >= end) return false;
  std::string log(static_cast<size_t>(end - mark.start), '\0');
  if (pread(file.fd.Get(), log.data(), log.size(), mark.start) != end - mark.start || Sum(log) != mark.sum)
    return false;
  file.changed.resize(log.size() / sizeof(Page));
  memcpy(file.changed.data(), log.data(), file.changed.size() * sizeof(Page));
  return true;
}

// Whether pages of the database are missing. A log that grows or goes meanwhile is no reason.
bool IsCut(const DatabaseFile &file, const struct stat &status) {
  struct stat now;
  return status.st_size < file.size && (fstat(file.fd.Get(), &now) != 0 || now.st_size < file.size);
}

bool PutPages(DatabaseFile &file) {
  for (const Page &page : file.changed)
    if (pwrite(file.fd.Get(), page.bytes, kPage, page.place) != kPage) return false;
  ReadHeader(file);
  file.changed.clear();
  return true;
}

// These locks belong to the process, whose calls follow one another: a forked child that uses the same database has its own.
bool SetProcessLock(const Fd &fd, short type, off_t start = 0, off_t length = 0) {
  struct flock lock = LockPlace(type, start, length);
  return fcntl(fd.Get(), F_SETLK, &lock) == 0;
}

int64_t Microseconds() {
  timespec now;
  clock_gettime(CLOCK_MONOTONIC, &now);
  return now.tv_sec * INT64_C(1000000) + now.tv_nsec / 1000;
}

// Users who may only read can hold a lock of the file itself. Root waits for such readers, but not for one that keeps
// the lock.
void WaitForReaders(DatabaseFile &file) {
  while (!file.alone && !(file.alone = SetProcessLock(file.fd, F_WRLCK)) && file.patience > 0) {
    const int64_t start = Microseconds();
    Pause(200);
    file.patience -= Microseconds() - start;  // on a busy machine that is more
  }
  if (file.alone) file.patience = kPatience;
}

bool PutLoggedPages(DatabaseFile &file) {
  WaitForReaders(file);
  // The first page has the counter that tells readers to read anew: while a reader may be at work it goes last.
  if (!file.alone) std::reverse(file.changed.begin(), file.changed.end());
  return PutPages(file) && Sync(file) && ftruncate(file.fd.Get(), file.size) == 0;
}

int Commit(DatabaseFile &file) {
  if (file.changed.empty()) return SQLITE_OK;
  // Mostly only one page changes, and in the first one the counter that tells others to read anew. If that goes first, no
  // log is needed.
  const Page &first = file.changed[0];
  if (!file.durable && file.alone && file.changed.size() == 2 && first.place == 0 &&
      memcmp(first.bytes + 28, file.header + 28, 64) == 0)
    return PutPages(file) ? SQLITE_OK : SQLITE_IOERR_WRITE;
  if (!WriteLog(file)) return ftruncate(file.fd.Get(), SizeIn(file.header)) == 0 ? SQLITE_FULL : SQLITE_IOERR_TRUNCATE;
  return PutLoggedPages(file) ? SQLITE_OK : SQLITE_IOERR_WRITE;
}

// ---- What SQLite calls ----

int Close(sqlite3_file *file) {
  Of(file).~DatabaseFile();
  return SQLITE_OK;
}

int Read(sqlite3_file *base, void *buffer, int length, sqlite3_int64 offset) {
  DatabaseFile &file = Of(base);
  const auto size = static_cast<size_t>(length);
  const char *known = nullptr;
  if (const Page *page = FindChanged(file, offset / kPage * kPage))
    known = page->bytes + offset % kPage;
  else if (file.locked && offset + length <= static_cast<int>(sizeof file.header))
    known = file.header + offset;
  if (known) return memcpy(buffer, known, size), SQLITE_OK;
  const ssize_t count = pread(file.fd.Get(), buffer, size, offset);
  if (count < 0) return SQLITE_IOERR_READ;
  memset(static_cast<char *>(buffer) + count, 0, size - static_cast<size_t>(count));
  return count == length ? SQLITE_OK : SQLITE_IOERR_SHORT_READ;
}

int Write(sqlite3_file *base, const void *bytes, int length, sqlite3_int64 place) {
  DatabaseFile &file = Of(base);
  if (length != kPage) return SQLITE_IOERR_WRITE;
  Page *page = FindChanged(file, place);
  if (!page) page = &file.changed.emplace_back();
  page->place = place;
  memcpy(page->bytes, bytes, kPage);
  file.size = std::max<int64_t>(file.size, place + kPage);
  return SQLITE_OK;
}

int GetSize(sqlite3_file *file, sqlite3_int64 *size) {
  *size = Of(file).size;
  return SQLITE_OK;
}

int Unlock(sqlite3_file *base, int level) {
  DatabaseFile &file = Of(base);
  if (level != SQLITE_LOCK_NONE || !file.locked) return SQLITE_OK;
  file.changed.clear();
  file.locked = false;
  const bool unlocked = !std::exchange(file.alone, false) || SetProcessLock(file.fd, F_UNLCK);
  return (!file.roots || SetProcessLock(*file.roots, F_UNLCK, file.place, 1)) && unlocked ? SQLITE_OK
                                                                                          : SQLITE_IOERR_UNLOCK;
}

// One lock for a whole call, which takes some microseconds. Among root's processes it is all that a reader needs.
int Lock(sqlite3_file *base, int level) {
  DatabaseFile &file = Of(base);
  if (!file.locked) {
    const short type = file.writable ? F_WRLCK : F_RDLCK;
    file.locked =
        file.roots ? SetProcessLock(*file.roots, type, file.place, 1) : (file.alone = SetProcessLock(file.fd, type));
    if (!file.locked) return errno == EAGAIN || errno == EACCES ? SQLITE_BUSY : SQLITE_IOERR_LOCK;
    struct stat status;
    // A process that may not write reads the pages of a leftover log as if they were in their places.
    if (fstat(file.fd.Get(), &status) != 0 ||
        (ReadLog(file, status.st_size) && file.writable && !PutLoggedPages(file)) || !ReadHeader(file) ||
        IsCut(file, status)) {
      Unlock(base, SQLITE_LOCK_NONE);
      return SQLITE_IOERR;
    }
    file.state = State(status, file.header);
  }
  if (level > SQLITE_LOCK_SHARED) WaitForReaders(file);
  return SQLITE_OK;
}

int Control(sqlite3_file *file, int what, void *) {
  return what == SQLITE_FCNTL_SYNC ? Commit(Of(file)) : SQLITE_NOTFOUND;  // it follows the last page of a change
}

struct {
  Fd fd;
  RootsLocks roots;
  off_t place;
  bool writable, durable;
} opening;  // on its way from OpenSqlite to OpenFile

int OpenFile(sqlite3_vfs *, const char *, sqlite3_file *file, int flags, int *opened) {
  static const sqlite3_io_methods methods = [] {
    sqlite3_io_methods own{};
    own.iVersion = 1;
    own.xClose = Close;
    own.xRead = Read;
    own.xWrite = Write;
    own.xTruncate = [](sqlite3_file *, sqlite3_int64) { return SQLITE_OK; };  // a database never shrinks
    own.xSync = [](sqlite3_file *, int) { return SQLITE_OK; };                // Commit has done it
    own.xFileSize = GetSize;
    own.xLock = Lock;
    own.xUnlock = Unlock;
    own.xCheckReservedLock = [](sqlite3_file *, int *reserved) { return *reserved = 0; };
    own.xFileControl = Control;
    own.xSectorSize = [](sqlite3_file *) { return kPage; };
    own.xDeviceCharacteristics = [](sqlite3_file *) { return 0; };
    return own;
  }();
  file->pMethods = nullptr;
  if (!(flags & SQLITE_OPEN_MAIN_DB)) return SQLITE_CANTOPEN;
  new (file) DatabaseFile{{&methods},    std::move(opening.fd), std::move(opening.roots),
                          opening.place, opening.writable,      opening.durable};
  *opened = flags;
  return SQLITE_OK;
}

// SQLite finds it by its name, as long as this library is there.
struct FileSystem : sqlite3_vfs {
  FileSystem() : sqlite3_vfs(*sqlite3_vfs_find(nullptr)) {
    zName = "single-file";
    szOsFile = sizeof(DatabaseFile);
    xOpen = OpenFile;
    xAccess = [](sqlite3_vfs *, const char *, int, int *exists) { return *exists = 0; };  // no journal
    xFullPathname = [](sqlite3_vfs *, const char *name, int size, char *path) {
      return CopyText(path, static_cast<size_t>(size), name) ? SQLITE_OK : SQLITE_CANTOPEN;
    };
    sqlite3_vfs_register(this, 0);
  }
  ~FileSystem() { sqlite3_vfs_unregister(this); }
  FileSystem(const FileSystem &) = delete;
  FileSystem &operator=(const FileSystem &) = delete;
};

RootsLocks OpenRootsLocks() {
  static std::weak_ptr<const Fd> open;
  RootsLocks locks = open.lock();
  if (!locks) {
    Fd file = OpenLockFile(kRootsDatabases);
    if (file) open = locks = std::make_shared<const Fd>(std::move(file));
  }
  return locks;
}

bool PrepareOpening(Fd &fd, const struct stat &status, bool writable, bool durable) {
  RootsLocks roots;
  if (const AsRoot root; root && status.st_uid == 0 && !(status.st_mode & 022)) {
    roots = OpenRootsLocks();
    if (!roots && writable) return false;
  }
  const auto place = static_cast<off_t>((status.st_ino ^ status.st_dev << 40) >> 1);
  opening = {std::move(fd), std::move(roots), place, writable, durable};
  return true;
}

DatabaseFile &FileOf(sqlite3 *sqlite) {
  sqlite3_file *file = nullptr;
  sqlite3_file_control(sqlite, "main", SQLITE_FCNTL_FILE_POINTER, &file);
  return Of(file);
}

}  // namespace

void GiveUpFile(sqlite3 *sqlite) {
  sqlite3_db_release_memory(sqlite);  // all pages
  DatabaseFile &file = FileOf(sqlite);
  file.fd = Fd();
  file.roots = nullptr;
}

bool TakeFile(sqlite3 *sqlite, Fd &fd, const struct stat &status, bool durable) {
  DatabaseFile &file = FileOf(sqlite);
  char header[44];
  const auto differs = [&](size_t from, size_t to) {
    return memcmp(header + from, file.header + from, to - from) != 0;
  };
  // What it is and how it is laid out; and the number that changes with the tables.
  if (pread(fd.Get(), header, sizeof header, 0) != sizeof header || differs(0, 24) || differs(40, 44) ||
      status.st_size < SizeIn(header) || !PrepareOpening(fd, status, file.writable, durable))
    return false;
  file.fd = std::move(opening.fd);
  file.roots = std::move(opening.roots);
  file.place = opening.place;
  file.durable = durable;
  file.patience = kPatience;
  file.state = State(status, header);
  return true;
}

DatabaseState StateOf(sqlite3 *sqlite) { return FileOf(sqlite).state; }

Sqlite OpenSqlite(Fd fd, const struct stat &status, bool writable, bool durable) {
  if (!PrepareOpening(fd, status, writable, durable)) return nullptr;
  static const FileSystem fileSystem;
  sqlite3 *sqlite = nullptr;
  const int flags =
      SQLITE_OPEN_NOMUTEX | SQLITE_OPEN_PRIVATECACHE | (writable ? SQLITE_OPEN_READWRITE : SQLITE_OPEN_READONLY);
  const int result = sqlite3_open_v2("database", &sqlite, flags, fileSystem.zName);
  Sqlite owner(sqlite);
  if (result != SQLITE_OK) return nullptr;
  // No process holds the lock for long, unless it has been stopped.
  sqlite3_busy_handler(
      sqlite, [](void *, int times) -> int { return Pause(200), times < 50000; }, nullptr);
  // A change that fails leaves nothing to undo in the file.
  sqlite3_exec(sqlite, "PRAGMA page_size = 4096; PRAGMA journal_mode = OFF", nullptr, nullptr, nullptr);
  return owner;
}
