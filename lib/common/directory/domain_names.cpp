#include "common/common.h"

#include "common/directory/domain_names.h"

#include <sys/mman.h>
#include <tebosdk/domainlist.h>

#include <map>

#include "common/sqlite.h"

namespace {

// A list in memory. Opening one takes ten times as long as finding a name in it, so it stays until another takes its place:
// lists are never changed, but replaced as a whole. It is mapped, not held open, for programs that close all their files.
struct MappedList {
  Sqlite database;
  struct stat status = {};
  void *bytes = MAP_FAILED;

  MappedList() = default;
  MappedList(const MappedList &) = delete;
  MappedList &operator=(const MappedList &) = delete;
  ~MappedList() { Forget(); }

  size_t Size() const { return static_cast<size_t>(status.st_size); }
  void Forget() {
    database.reset();
    if (bytes != MAP_FAILED) munmap(std::exchange(bytes, MAP_FAILED), Size());
  }

  int Open(const char *path) {
    Forget();
    const Fd file = ::Open(path, O_RDONLY);
    if (!file || fstat(file.Get(), &status) != 0) return SQLITE_CANTOPEN;
    if (status.st_size == 0) return SQLITE_NOTADB;
    bytes = mmap(nullptr, Size(), PROT_READ, MAP_SHARED, file.Get(), 0);
    if (bytes == MAP_FAILED) return SQLITE_NOMEM;
    int result = sqlite3_open_v2(":memory:", Out(database), SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX, nullptr);
    if (result == SQLITE_OK)
      result = sqlite3_deserialize(database.get(), "main", static_cast<unsigned char *>(bytes), status.st_size,
                                   status.st_size, SQLITE_DESERIALIZE_READONLY);
    return result;
  }
};

bool IsSame(const struct stat &a, const struct stat &b) {
  return a.st_ino == b.st_ino && a.st_dev == b.st_dev && a.st_size == b.st_size &&
         a.st_ctim.tv_sec == b.st_ctim.tv_sec && a.st_ctim.tv_nsec == b.st_ctim.tv_nsec;
}

}  // namespace

int StoredDomainName(const char *kind, const char *name, char *realName, size_t size, Place caller) {
  *realName = '\0';
  const std::string path = Format("/usr/tebo/etc/private/.db.domain_%s", kind);
  const AsRoot root;
  struct stat status;
  if (stat(path.c_str(), &status) != 0) return FAIL_AT(caller, kErrNotFound, "domain %s db is not exist", kind);
  static std::map<std::string, MappedList> lists;
  MappedList &list = lists[path];
  if (!list.database || !IsSame(status, list.status))
    if (const int result = list.Open(path.c_str()); result != SQLITE_OK) {
      list.Forget();
      return FAIL_AT(caller, kErrOpen, "Failed to open %s (%s)", path.c_str(), sqlite3_errstr(result));
    }
  if (WinsDBCheckDomainUserExist(list.database.get(), name, realName, static_cast<int>(size)) == 1) return 0;
  *realName = '\0';
  return -1;
}
