#include "common/common.h"

#include "base/deadline.h"
#include "base/forks.h"
#include "base/lock_file.h"
#include "base/lock_log.h"
#include "common/accounts/account_chores.h"
#include "common/lines.h"

std::optional<std::string> CacheGet(PTLIBCBDB cache, const std::string &key) {
  void *value = nullptr;
  int length = 0;
  if (TLIBCBdbGet(cache, key.c_str(), static_cast<int>(key.size()) + 1, &value, &length) < 0) return std::nullopt;
  const Heap<char> owner(static_cast<char *>(value));
  return std::string(owner.get(), strnlen(owner.get(), static_cast<size_t>(length)));
}

int CacheSet(PTLIBCBDB cache, const std::string &key, const std::string &value, Place caller) {
  if (TLIBCBdbSet(cache, key.c_str(), static_cast<int>(key.size()) + 1, value.c_str(),
                  static_cast<int>(value.size()) + 1) >= 0)
    return 0;
  LogLineWithRecord(LOG_ERR, caller.file, caller.line, "TLIBCBdbSet(%s) failed", key.c_str());
  return -1;
}

int CacheRemove(PTLIBCBDB cache, const std::string &key, Place caller) {
  const KeepRecord keep;
  if (TLIBCBdbDelete(cache, key.c_str(), static_cast<int>(key.size()) + 1) == 0 || TLIBCErrGet() == kErrKeyAbsent)
    return 0;
  LogLineWithRecord(LOG_ERR, caller.file, caller.line, "TLIBCBdbDelete(%s) failed", key.c_str());
  return -1;
}

int ChangeCaches(const std::vector<CacheChange> &changes, Place caller) {
  const auto write = [&](const CacheChange &change) {
    return change.value ? CacheSet(change.cache, change.key, *change.value, caller)
                        : CacheRemove(change.cache, change.key, caller);
  };
  std::vector<CacheChange> old;
  for (const CacheChange &change : changes) {
    auto value = CacheGet(change.cache, change.key);
    const bool known = value || TLIBCErrGet() == kErrKeyAbsent;
    if (known) old.push_back({change.cache, change.key, std::move(value)});
    if (known && write(change) == 0) continue;
    const KeepRecord keep;
    for (; !old.empty(); old.pop_back()) write(old.back());
    return -1;
  }
  return 0;
}

std::optional<std::string> AccountKey(const std::string &name, Place caller) {
  std::string key(1025, '\0');
  const int length = TLIBCUnicodeUTF8StrUpper(name.c_str(), key.data(), static_cast<int>(key.size()));
  if (length < 0) {
    LogLineWithRecord(LOG_ERR, caller.file, caller.line, "TLIBCUnicodeUTF8StrUpper(%s) failed", name.c_str());
    return std::nullopt;
  }
  key.resize(strlen(key.c_str()));
  return key;
}

std::optional<unsigned> AccountId(std::string_view field) {
  return field.empty() || field.size() > 16 || !isdigit(field[0]) ? std::nullopt : ParseNumber<unsigned>(field);
}

int LastIdSet(PTLIBCBDB ids, const char *key, unsigned id, Place caller) {
  if (TLIBCBdbSet(ids, key, static_cast<int>(strlen(key)) + 1, &id, sizeof id) >= 0) return 0;
  return FAIL_AT(caller, kErrIdWrite, "TLIBCBdbSet(%s) failed", key);
}

std::optional<unsigned> LastIdGet(PTLIBCBDB ids, const char *key, Place caller) {
  void *value = nullptr;
  int length = 0;
  if (TLIBCBdbGet(ids, key, static_cast<int>(strlen(key)) + 1, &value, &length) == 0) {
    const Heap<void> owner(value);
    unsigned id = 0;
    if (length != sizeof id) return FAIL_AT(caller, kErrIdRead, "%s is malformed", key);
    memcpy(&id, value, sizeof id);
    return id;
  }
  if (TLIBCErrGet() != kErrKeyAbsent) return FAIL_AT(caller, kErrIdRead, "TLIBCBdbGet(%s) failed", key);
  Heap<char> last, name;
  void *lastKey = nullptr, *lastValue = nullptr;
  int keyLength = 0, valueLength = 0;
  if (TLIBCBdbCursorSetType(ids, TLIBC_BDB_LAST) != 0) return FAIL_AT(caller, kErrStep, "TLIBCBdbCursorSetType failed");
  const int result = TLIBCBdbCursorGet(ids, 1, &lastKey, &keyLength, &lastValue, &valueLength);
  last.reset(static_cast<char *>(lastKey));
  name.reset(static_cast<char *>(lastValue));
  TLIBCBdbCursorSetType(ids, TLIBC_BDB_FIRST);
  if (result != 0) return FAIL_AT(caller, kErrIdRead, "TLIBCBdbCursorGet failed");
  const auto id = AccountId(last.get());
  if (!id) return FAIL_AT(caller, kErrMalformed, "%s is no id", last.get());
  return id;
}

namespace {

constexpr char kNameList[] = "#NAMES";

std::string NameLine(std::string_view account) {
  const auto fields = ColonFields(account);
  return std::string(fields[0]).append(":").append(fields.size() > 2 ? fields[2] : "").append("\n");
}

std::optional<std::string> GatherNames(PTLIBCBDB names, Place caller) {
  std::string list;
  void *key = nullptr, *value = nullptr;
  int keyLength = 0, valueLength = 0;
  TLIBCBdbCursorSetType(names, TLIBC_BDB_FIRST);
  while (TLIBCBdbCursorGet(names, 1, &key, &keyLength, &value, &valueLength) == 0)
    list += NameLine(static_cast<char *>(value));
  free(key), free(value);
  if (TLIBCErrGet() == kErrNoMoreRecords) return list;
  TLIBCErrSetEx(kErrCursor, caller.file, caller.line);
  return std::nullopt;
}

}  // namespace

int NameListSet(PTLIBCBDB names, PTLIBCBDB ids, Place caller) {
  const auto list = GatherNames(names, caller);
  return list ? CacheSet(ids, kNameList, *list, caller) : -1;
}

std::optional<std::string> NameListGet(PTLIBCBDB names, PTLIBCBDB ids, Place caller) {
  auto list = CacheGet(ids, kNameList);
  return list ? std::move(list) : GatherNames(names, caller);
}

void ChangeNameList(const std::vector<CacheChange> &changes, PTLIBCBDB names, PTLIBCBDB ids) {
  const KeepRecord keep;
  auto list = CacheGet(ids, kNameList);
  if (!list) return;
  for (const CacheChange &change : changes) {
    if (change.cache != names) continue;
    const std::string &key = change.key;
    const auto keyOf = [](std::string_view line) { return AccountKey(std::string(TakeName(line).name)); };
    const size_t start = FindLine(*list, [&](std::string_view line) { return keyOf(line) < key; });
    const std::string_view line = std::string_view(*list).substr(start, list->find('\n', start) - start);
    const bool known = !line.empty() && keyOf(line) == key;
    list->replace(start, known ? line.size() + 1 : 0, change.value ? NameLine(*change.value) : "");
  }
  if (CacheSet(ids, kNameList, *list) < 0) CacheRemove(ids, kNameList);
}

bool IsIdFree(PTLIBCBDB ids, unsigned id, Place caller) {
  const auto holder = CacheGet(ids, IdKey(id));
  if (!holder && TLIBCErrGet() == kErrKeyAbsent) return true;
  return FAIL_AT(caller, holder ? kErrExists : kErrIdRead, "The id %u is that of %s", id,
                 holder ? holder->c_str() : "somebody unknown"),
         false;
}

std::optional<unsigned> FreeId(PTLIBCBDB ids, const char *key, unsigned first, unsigned last, int noneLeft,
                               Place caller) {
  const auto latest = LastIdGet(ids, key, caller);
  const auto chores = NotedChores(kAccountChores, caller);
  if (!latest || !chores) return std::nullopt;
  const unsigned start = *latest >= first && *latest < last ? *latest + 1 : first;
  unsigned id = start;
  do {
    const bool isTaken = CacheGet(ids, IdKey(id)).has_value();
    if (!isTaken && TLIBCErrGet() != kErrKeyAbsent) return FAIL_AT(caller, kErrIdRead, "TLIBCBdbGet(%u) failed", id);
    if (!isTaken && !HasChoreOf(*chores, id)) return id;
    id = id == last ? first : id + 1;
  } while (id != start);
  return FAIL_AT(caller, noneLeft, "All ids from %u to %u are taken", first, last);
}

namespace {

// Where lckpwdf() has its lock. That would belong to the process, and its waiting would end the caller's alarm.
constexpr char kAccountFilesLock[] = "/etc/.pwd.lock";
Fd accountFiles;
int accountFilesHolders = 0;

// A forked child would have each later lock of its parent. One that another thread forks hasn't the present one either.
void CloseInChild() {
  if (accountFilesHolders > 0 && IsStillAt(accountFiles, kAccountFilesLock)) return;
  accountFiles.Reset();
  accountFilesHolders = 0;
}

}  // namespace

const Fd &AccountFilesLock::Open(bool *isNew) {
  [[maybe_unused]] static const int atFork = pthread_atfork(nullptr, nullptr, CloseInChild);
  if (accountFiles && !IsStillAt(accountFiles, kAccountFilesLock)) accountFiles.Release();  // a daemon has closed all
  *isNew = !accountFiles;
  KeptFromForks::While([=] {
    if (*isNew) accountFiles = ::Open(kAccountFilesLock, O_WRONLY | O_CREAT, 0600);
    KeptFromForks::Add(accountFiles);  // each time: now it is this thread's
  });
  return accountFiles;
}

void AccountFilesLock::TakeOver(Fd file) {
  accountFiles = std::move(file);
  accountFilesHolders = 0;
}

AccountFilesLock::AccountFilesLock(int seconds, Place caller) : taken_(accountFilesHolders > 0) {
  bool isNew;
  if (!taken_) Open(&isNew);
  for (Deadline end(seconds); !taken_ && !(taken_ = SetLock(accountFiles, F_WRLCK)) && end.Sleep();) {
  }
  if (taken_ && accountFilesHolders++ == 0) LogLock("%s %s", seconds > 0 ? "takes" : "tries", kAccountFilesLock);
  if (!taken_ && seconds > 0) FAIL_AT(caller, kErrLock, "The account files are locked by another program");
}

AccountFilesLock::~AccountFilesLock() {
  if (!taken_ || --accountFilesHolders > 0) return;
  LogLock("leaves %s", kAccountFilesLock);
  SetLock(accountFiles, F_UNLCK);
}

bool AccountFilesLock::LendOut(int seconds, Place caller) {
  if (accountFilesHolders > 1) return true;
  SetLock(accountFiles, F_UNLCK);
  Pause(50'000);
  for (Deadline end(seconds); !(taken_ = SetLock(accountFiles, F_WRLCK)) && end.Sleep();) continue;
  if (taken_) return true;
  LogLock("leaves %s", kAccountFilesLock);
  accountFilesHolders = 0;
  FAIL_AT(caller, kErrLock, "The account files are locked by another program");
  return false;
}

bool FinishAccountFiles(Place caller) {
  // That of users may have changed the groups' files, too.
  for (const std::string each : {kUserJournal, kGroupJournal}) {
    const auto isLeft = [&] { return access(each.c_str(), F_OK) == 0 || access((each + ".undo").c_str(), F_OK) == 0; };
    for (Deadline end(3); isLeft();) {
      const KeepRecord keep;
      const AccountFilesLock lock(0, caller);
      if (lock ? FinishTogether(each, caller) == 0 : end.Sleep()) continue;
      LogLine(LOG_ERR, caller.file, caller.line, "An interrupted change of the account files can't be completed now");
      return false;
    }
  }
  return true;
}
