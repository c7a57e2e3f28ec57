// The caches that mirror account files. Each set of them has a handle: a public record of open databases, and of what has
// changed since the files were read.
#pragma once

#include <tebosdk/account.h>

#include "common/accounts/colon_files.h"
#include "common/chores.h"
#include "common/common.h"
#include "common/tmp_files.h"
#include "common/tree.h"

// Records are texts; keys and values are stored with their ending NUL.
std::optional<std::string> CacheGet(PTLIBCBDB cache,
                                    const std::string &key);  // nothing, recorded: kErrKeyAbsent or other
int CacheSet(PTLIBCBDB cache, const std::string &key, const std::string &value, Place caller = Here());
int CacheRemove(PTLIBCBDB cache, const std::string &key, Place caller = Here());  // 0 also when absent

// An account's name as the keys spell it; nothing, recorded, when it can't be a key.
std::optional<std::string> AccountKey(const std::string &name, Place caller = Here());

// The key of a uid or gid: the keys are in the order of the numbers.
inline std::string IdKey(unsigned id) { return Format("%016u", id); }
// The number in a field of an account line.
std::optional<unsigned> AccountId(std::string_view field);
// The same in a cached line, where accounts of a directory have -1.
inline std::optional<unsigned> CachedId(std::string_view field) {
  return field == "-1" ? UINT32_MAX : AccountId(field);
}
// Ids are handed out in turn: the last one stands in the cache of the ids, under a key of its own.
int LastIdSet(PTLIBCBDB ids, const char *key, unsigned id, Place caller = Here());
std::optional<unsigned> LastIdGet(PTLIBCBDB ids, const char *key, Place caller = Here());  // else the highest one
// Whether an id that a caller asks for is free: else the new account would own another one's files. false: recorded.
bool IsIdFree(PTLIBCBDB ids, unsigned id, Place caller = Here());
// One that nobody has, and by which nothing of an older account still goes.
std::optional<unsigned> FreeId(PTLIBCBDB ids, const char *key, unsigned first, unsigned last, int noneLeft,
                               Place caller = Here());

// A list of accounts takes the names and ids of all, and the rest only of one page. So names and ids stand together, in
// a record beside the ids: lines "name:id" in the order of the keys. It is gathered from the accounts when they are
// read, and changes with them.
int NameListSet(PTLIBCBDB names, PTLIBCBDB ids, Place caller = Here());
std::optional<std::string> NameListGet(PTLIBCBDB names, PTLIBCBDB ids, Place caller = Here());
struct ListedName {
  std::string_view name, id;
};
inline ListedName TakeName(std::string_view &list) {
  const std::string_view line = list.substr(0, list.find('\n'));
  list.remove_prefix(std::min(line.size() + 1, list.size()));
  const size_t colon = std::min(line.rfind(':'), line.size());
  return {line.substr(0, colon), line.substr(std::min(colon + 1, line.size()))};
}

// Keeps passwd, useradd and their like from the account files. It can be taken again by the process that holds it. Another
// program may have it for long, such as vipw: so it comes before the locks that others need to look users up.
class AccountFilesLock {
 public:
  explicit AccountFilesLock(int seconds = 15, Place caller = Here());  // 0: doesn't wait, the caller tries again
  ~AccountFilesLock();
  AccountFilesLock(const AccountFilesLock &) = delete;
  AccountFilesLock &operator=(const AccountFilesLock &) = delete;
  explicit operator bool() const { return taken_; }  // false: recorded

  // Gives it up for a moment, and waits until it is there again: for a process that has to wait for what another one may hold
  // which waits for the files. False, recorded, when they don't come back.
  bool LendOut(int seconds, Place caller = Here());

  // For the watcher process that completes the change of a killed one: it takes the lock over, so that no other process
  // gets it in between. Open gives the locked file, and whether it has just been opened.
  static const Fd &Open(bool *isNew);
  static void TakeOver(Fd file);

 private:
  bool taken_;
};

// What has changed through a handle, for each of its caches' files.
struct ACCOUNT_CHANGES {
  LineChanges lines[4];
  Chores chores;         // what is to follow, noted when the files are written
  bool isStale = false;  // the caches could not be brought up to date: good to read, not to change
};

inline constexpr char kUserJournal[] = "/etc/.tebouser.journal", kGroupJournal[] = "/etc/.tebogroup.journal";
// A change of the files that was killed half-way is completed before anybody reads them. False when that can't be done now,
// as another program has them: then they are good to read, and not to change.
bool FinishAccountFiles(Place caller = Here());

template <class Handle>
struct AccountCaches {
  const char *const *paths;  // ends with NULL
  struct {
    PTLIBCBDB Handle::*database;
    const char *source;     // the account file that the cache mirrors
    const char *directory;  // a file of directory accounts that it holds, too, or NULL
  } caches[4];
  mode_t mode;
  const char *journal;  // of changes to the files, one of those below
  int (*build)(Handle *);

  // -1, recorded, when a new cache could not be written.
  int Close(Handle *db) const {
    int result = 0;
    if (!db) return 0;
    for (size_t i = 0; paths[i]; i++)
      if (db->*caches[i].database && TLIBCBdbClose(db->*caches[i].database) < 0) result = -1;
    delete db->changes;
    delete db;
    return result;
  }

  int OpenFromFiles(Handle **db, int flags, const char *suffix, const char *folder = "/tmp") const {
    if (INVALID(!db)) return -1;
    auto *fresh = new Handle();
    fresh->changes = new ACCOUNT_CHANGES;
    for (size_t i = 0; paths[i]; i++) {
      const std::string path = std::string(folder) + strrchr(paths[i], '/') + (suffix ? suffix : "");
      fresh->*caches[i].database = TLIBCBdbOpen(path.c_str(), flags, 0);
      if (fresh->*caches[i].database) continue;
      const KeepRecord keep;
      Close(fresh);
      return -1;
    }
    Close(std::exchange(*db, fresh));
    return 0;
  }

  int SyncTimeSet(Handle *db, Place caller = Here()) const {
    if (INVALID(!db)) return -1;
    for (size_t i = 0; paths[i]; i++) {
      const auto &[database, source, directory] = caches[i];
      struct stat status;
      if (stat(source, &status) != 0) return FAIL_AT(caller, kErrStat, "stat(%s) failed (errno=%m)", source);
      if (TLIBCBdbConfSyncTimeSet(db->*database, status.st_mtime) < 0 ||
          TLIBCBdbFileSyncTimeSet(db->*database, source) < 0 ||
          (directory && TLIBCBdbFileSyncTimeSet(db->*database, directory) < 0))
        return LogLineWithRecord(LOG_ERR, caller.file, caller.line, "Failed to set the sync time of %s", source), -1;
    }
    return 0;
  }

  // Before the first change: a process that dies before the files are written leaves caches that count as stale.
  int MarkChanged(Handle *db) const {
    return db->changes->isStale ? RECORD(kErrOpen) : TLIBCBdbConfSyncTimeSet(db->*caches[0].database, 0);
  }

  int Rebuild(Place caller = Here()) const {
    const AsRoot root;
    if (!root) return FAIL_AT(caller, kErrPermission, "seteuid(0) failed (%m)");
    const std::string suffix = Format(".tmp.%u", static_cast<unsigned>(getpid()));
    for (size_t i = 0; paths[i]; i++) RemoveLeft(std::string(paths[i]) + ".tmp.");
    const auto remove = [&] {
      const KeepRecord keep;
      for (size_t i = 0; paths[i]; i++) unlink((paths[i] + suffix).c_str());
    };
    remove();
    Handle *db = nullptr;
    int result = OpenFromFiles(&db, TLIBC_BDB_CREATE | O_EXCL, suffix.c_str());
    if (result == 0) result = build(db);
    if (Close(db) < 0) result = -1;
    if (result < 0) LogLineWithRecord(LOG_ERR, caller.file, caller.line, "Failed to build tmp DB files");
    size_t left = 0;
    while (paths[left]) left++;
    while (left-- > 0 && result == 0) result = TEBOFileReplace(paths[left], (paths[left] + suffix).c_str(), mode);
    remove();
    return result;
  }

  int CheckAndRebuild(Handle **db, Place caller = Here()) const {
    if (INVALID(!db || !*db)) return -1;
    int stale = !TEBODbHealthCheck(paths);
    for (size_t i = 0; paths[i] && !stale; i++)
      if (i == 0 || caches[i].source != caches[0].source)  // the first one is the last to be replaced
        stale = TEBODbSyncTimeCompare((*db)->*caches[i].database, caches[i].source);
    if (stale <= 0) return stale;
    if (Rebuild(caller) < 0) return LogLineWithRecord(LOG_ERR, caller.file, caller.line, "Failed to rebuild DB"), -1;
    return OpenFromFiles(db, TLIBC_BDB_WRITE, nullptr);
  }

  // Where /tmp is full: caches of this process alone, good to read. The old ones would still grant rights that users
  // have lost since.
  Handle *OpenOwn() const {
    char folder[] = "/run/tebosdk.XXXXXX";
    if (!mkdtemp(folder)) return nullptr;
    Handle *db = nullptr;
    int result = OpenFromFiles(&db, TLIBC_BDB_CREATE | O_EXCL, nullptr, folder);
    RemoveTree(folder);
    if (result == 0) result = build(db);
    return result == 0 ? db : (Close(db), nullptr);
  }

  // Without root's rights the caches are read as they are.
  Handle *Open(Place caller = Here()) const {
    const AsRoot root;
    const int flags = root ? TLIBC_BDB_WRITE : TLIBC_BDB_READ;
    const bool areFilesWhole = !root || FinishAccountFiles(caller);
    Handle *db = nullptr;
    if ((OpenFromFiles(&db, flags, nullptr) == 0 ||
         (Rebuild(caller) == 0 && OpenFromFiles(&db, flags, nullptr) == 0)) &&
        CheckAndRebuild(&db, caller) == 0) {
      db->changes->isStale = !areFilesWhole;
      return db;
    }
    LogLineWithRecord(LOG_ERR, caller.file, caller.line, "Failed to bring DB up to date");
    const KeepRecord keep;
    if (Handle *own = root ? OpenOwn() : nullptr) {
      Close(std::exchange(db, own));
    } else if (db && !TEBODbHealthCheck(paths)) {  // another user's file, which could hold forged accounts
      Close(std::exchange(db, nullptr));
    }
    if (db) db->changes->isStale = true;
    return db;
  }
};

// Changes several records, all or none: what was stored comes back when one of them can't be.
struct CacheChange {
  PTLIBCBDB cache;
  std::string key;
  std::optional<std::string> value;  // nothing: the record goes
};
int ChangeCaches(const std::vector<CacheChange> &changes, Place caller = Here());
// The same in the list of names, when the accounts have changed. One that can't follow goes.
void ChangeNameList(const std::vector<CacheChange> &changes, PTLIBCBDB names, PTLIBCBDB ids);
