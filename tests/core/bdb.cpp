/*
 * Checks a key-value store that keeps its records in one SQLite file, from single calls up to
 * writers that are killed or run out of disk. Small helpers turn an answer into text, a failed one
 * into its error code in hex, so a test can compare values and errors alike: "0x2000" is a missing
 * key and "0xB500" the end of a walk. Where children are to be killed, shared memory notes what
 * they have stored, and the file is then held against it.
 */
#include <signal.h>
#include <sqlite3.h>
#include <sys/mman.h>
#include <sys/wait.h>

#include "tests/emulated.h"
#include "tests/test.h"

namespace {

PTLIBCBDB Database(const char *path, int flags = TLIBC_BDB_CREATE) {
  PTLIBCBDB db = TLIBCBdbOpen(path, flags, 0);
  CHECK(db);
  return db;
}

int Set(PTLIBCBDB db, std::string_view key, std::string_view value) {
  return TLIBCBdbSet(db, key.data(), static_cast<int>(key.size()), value.data(), static_cast<int>(value.size()));
}

// Gives the value, or the error as text; the two can't be confused as long as no test stores a
// value like "0x2000".
std::string Get(PTLIBCBDB db, std::string_view key) {
  void *value = nullptr;
  int length = 0;
  if (TLIBCBdbGet(db, key.data(), static_cast<int>(key.size()), &value, &length) < 0)
    return Format("0x%04X", TLIBCErrGet());
  std::string text(static_cast<char *>(value), static_cast<size_t>(length));
  TLIBCBdbFree(value);
  return text;
}

int Delete(PTLIBCBDB db, std::string_view key) { return TLIBCBdbDelete(db, key.data(), static_cast<int>(key.size())); }

// The record that the cursor gives next.
std::string Next(PTLIBCBDB db) {
  static void *key = nullptr, *value = nullptr;  // grow from call to call
  static int keyLength, valueLength;
  if (TLIBCBdbCursorGet(db, 1, &key, &keyLength, &value, &valueLength) != 0) return Format("0x%04X", TLIBCErrGet());
  return std::string(static_cast<char *>(key), static_cast<size_t>(keyLength)) + "=" +
         std::string(static_cast<char *>(value), static_cast<size_t>(valueLength));
}

}  // namespace

TEST("a database holds bytes of any kind") {
  PTLIBCBDB db = Database("/tmp/db");
  // The explicit lengths keep the NUL bytes, at which a plain literal would end; withNul is thus a
  // key of two bytes, which must not be taken for "a".
  const std::string number("\0\1\0\0", 4), withNul("a\0", 2), large(100000, 'x');
  for (const std::string &value : {std::string("1"), number, std::string(), large}) {
    EQUAL(Set(db, "a", value), 0);
    EQUAL(Set(db, withNul, "other"), 0);
    EQUAL(Get(db, "a"), value);
  }
  EQUAL(TLIBCErrGet(), 0);
  EQUAL(Get(db, "A"), "0x2000");
  EQUAL(Delete(db, "a"), 0);
  // Get of "A" has left its error behind; it is cleared so that the code below can only come from
  // the second Delete.
  TLIBCErrSetEx(0, nullptr, 0);
  CHECK(Delete(db, "a") != 0);
  EQUAL(TLIBCErrGet(), TLIBC_ERR_KEY_ABSENT);
  EQUAL(Get(db, withNul), "other");
  CHECK(Set(db, "", "1") < 0);
  EQUAL(TLIBCErrGet(), TLIBC_ERR_BAD_PARAMETER);
  EQUAL(TLIBCBdbClose(db), 0);
}

TEST("a walk goes on behind the last key whatever is stored and deleted meanwhile") {
  PTLIBCBDB db = Database("/tmp/db");
  EQUAL(Next(db), "0xB500");
  // Keys are ordered by unsigned bytes: B is 0x42, b 0x62, d 0x64, and the accented one begins
  // with 0xC3. Signed bytes would put that one first.
  for (const char *key : {"d", "\xc3\xa9", "b", "B"}) Set(db, key, "1");
  TLIBCBdbConfSyncTimeSet(db, 1);  // is no record
  EQUAL(Next(db), "B=1");
  // The walk stands at B. A lies behind it and stays unseen, c lies ahead and is met, and deleting
  // B itself must not lose the place.
  Set(db, "A", "2");
  Set(db, "c", "2");
  Delete(db, "B");
  Get(db, "d");
  EQUAL(Next(db), "b=1");
  EQUAL(Next(db), "c=2");
  EQUAL(Next(db), "d=1");
  EQUAL(Next(db), "\xc3\xa9=1");
  EQUAL(Next(db), "0xB500");
  EQUAL(TLIBCBdbCursorSetType(db, TLIBC_BDB_FIRST), 0);
  EQUAL(Next(db), "A=2");
  EQUAL(TLIBCBdbCursorSetType(db, TLIBC_BDB_LAST), 0);
  EQUAL(Next(db), "\xc3\xa9=1");
  EQUAL(Next(db), "0xB500");
  TLIBCBdbClose(db);
}

TEST("a database is one file, which may be renamed and replaced") {
  Shell("mkdir /tmp/d");
  EQUAL(TLIBCBdbOpen("/tmp/d/new", TLIBC_BDB_WRITE, 0), nullptr);
  EQUAL(TLIBCErrGet(), TLIBC_ERR_OPEN);
  PTLIBCBDB old = Database("/tmp/d/live"), fresh = Database("/tmp/d/new");
  CHECK(ParseNumber(Shell("stat -c %s /tmp/d/live")) >= 8192);
  Set(old, "a", "old");
  Set(fresh, "a", "new");
  // An open handle belongs to its file and not to the name: old goes on with the file that has
  // lost its name, while fresh and live now share the other.
  EQUAL(rename("/tmp/d/new", "/tmp/d/live"), 0);
  PTLIBCBDB live = Database("/tmp/d/live", TLIBC_BDB_READ);
  EQUAL(Set(old, "b", "old"), 0);
  EQUAL(Set(fresh, "b", "new"), 0);
  EQUAL(Get(old, "a") + Get(old, "b") + Get(live, "a") + Get(live, "b"), "oldoldnewnew");
  CHECK(Set(live, "a", "1") < 0);
  EQUAL(TLIBCErrGet(), TLIBC_ERR_WRITE);
  // Nothing may lie beside the database even while handles are open, since a rename of the one
  // file would leave a journal behind.
  EQUAL(Shell("ls -A /tmp/d"), "live\n");
  for (PTLIBCBDB each : {old, fresh, live}) EQUAL(TLIBCBdbClose(each), 0);
}

TEST("a database in a folder open to all is private and no trap") {
  Shell("umask 0; touch /tmp/target && ln -s target /tmp/link && touch /tmp/foreign && chown 1026 /tmp/foreign");
  // The umask set in the shell ended with the shell. With none here either, the modes 600 and 644
  // must come from the open itself.
  umask(0);
  TLIBCBdbClose(Database("/tmp/db"));
  TLIBCBdbClose(Database("/var/db"));
  EQUAL(Shell("stat -c %a /tmp/db /var/db"), "600\n644\n");
  EQUAL(TLIBCBdbOpen("/tmp/link", TLIBC_BDB_CREATE, 0), nullptr);
  EQUAL(TLIBCBdbOpen("/tmp/foreign", TLIBC_BDB_CREATE, 0), nullptr);
  EQUAL(Text("/tmp/target"), "");
}

TEST("an open database stays writable when its process gives up its rights") {
  PTLIBCBDB db = Database("/var/db");
  // Only the effective user changes, so the test can become root again at the end. Writing must go
  // on through what was opened before, as this user is refused a new open for writing.
  EQUAL(seteuid(1026), 0);
  for (int i = 0; i < 1000; i++) EQUAL(Set(db, std::to_string(i), "value"), 0);
  PTLIBCBDB reader = Database("/var/db", TLIBC_BDB_READ);
  EQUAL(Get(reader, "999"), "value");
  EQUAL(TLIBCBdbOpen("/var/db", TLIBC_BDB_WRITE, 0), nullptr);
  EQUAL(seteuid(0), 0);
  TLIBCBdbClose(reader);
  TLIBCBdbClose(db);
}

TEST("who may only read a database can't keep root from writing it") {
  PTLIBCBDB db = Database("/var/db");
  Set(db, "a", "1");
  const pid_t user = fork();
  if (user == 0) {
    // Opened while still root, but read-only, which is enough for a shared lock. The zeroed start
    // and length stretch that lock over the whole file.
    const Fd fd = Open("/var/db", O_RDONLY);
    struct flock lock {};
    lock.l_type = F_RDLCK;
    if (setuid(1026) == 0 && fcntl(fd.Get(), F_SETLK, &lock) == 0) pause();
    _exit(1);
  }
  usleep(100000);
  const time_t start = time(nullptr);
  std::vector<pid_t> writers;
  for (int writer = 0; writer < 4; writer++) {  // which still keep each other out
    writers.push_back(fork());
    if (writers.back() != 0) continue;
    for (int i = 0; i < 200; i++)
      if (Set(db, Format("%d-%d", writer, i), std::string(500, 'x')) != 0) _exit(1);
    _exit(0);
  }
  for (const pid_t writer : writers) {
    int status = -1;
    waitpid(writer, &status, 0);
    EQUAL(status, 0);
  }
  CHECK(time(nullptr) - start < 40);          // the user's lock would hold them up without end
  EQUAL(waitpid(user, nullptr, WNOHANG), 0);  // the user still holds the lock, and can still read
  EQUAL(seteuid(1026), 0);
  PTLIBCBDB reader = Database("/var/db", TLIBC_BDB_READ);
  // All 800 records must be there, 200 from each writer: i = 450 looks for "2-50".
  for (int i = 0; i < 800; i++) EQUAL(Get(reader, Format("%d-%d", i / 200, i % 200)), std::string(500, 'x'));
  EQUAL(seteuid(0), 0);
  kill(user, SIGKILL);
  TLIBCBdbClose(reader);
  TLIBCBdbClose(db);
}

TEST("two databases stay two in a program that shares SQLite's cache") {
  // This holds for connections opened from now on, so it comes before the two databases.
  sqlite3_enable_shared_cache(1);
  PTLIBCBDB one = Database("/tmp/one"), two = Database("/tmp/two");
  Set(one, "a", "1");
  Set(two, "a", "2");
  EQUAL(Get(one, "a"), "1");
  EQUAL(Get(two, "a"), "2");
  TLIBCBdbClose(one);
  TLIBCBdbClose(two);
}

TEST("handles and processes see each other's changes and lose none") {
  PTLIBCBDB one = Database("/tmp/db"), two = Database("/tmp/db", TLIBC_BDB_WRITE);
  Set(one, "a", "1");
  EQUAL(Get(two, "a"), "1");
  Set(two, "a", "2");
  EQUAL(Get(one, "a"), "2");
  for (char writer = 'a'; writer < 'e'; writer++) {
    if (fork() != 0) continue;
    // The first writer goes on with the inherited handle and the others open their own, so both
    // kinds compete.
    PTLIBCBDB db = writer == 'a' ? one : Database("/tmp/db", TLIBC_BDB_WRITE);
    for (int i = 0; i < 2000; i++)
      if (Set(db, writer + std::to_string(i), std::string(static_cast<size_t>(i % 90), writer)) < 0) _exit(1);
    _exit(0);
  }
  for (int status; wait(&status) > 0;) EQUAL(status, 0);
  for (char writer = 'a'; writer < 'e'; writer++)
    for (int i = 0; i < 2000; i++)
      EQUAL(Get(two, writer + std::to_string(i)), std::string(static_cast<size_t>(i % 90), writer));
  TLIBCBdbClose(one);
  TLIBCBdbClose(two);
}

// Records of one to some pages, so that a change is many writes.
static std::string Large(int number) { return std::string(static_cast<size_t>(number * 997 % 9000), 'x'); }

// Asks SQLite directly, past the library, for its own check of the file, which answers with the
// one row "ok" when it finds nothing wrong; any other text is returned as the damage.
static std::string Damage(const char *path) {
  sqlite3 *sqlite = nullptr;
  std::string found;
  sqlite3_open_v2(path, &sqlite, SQLITE_OPEN_READONLY, nullptr);
  const auto add = [](void *text, int, char **columns, char **) {
    return static_cast<std::string *>(text)->append(columns[0]), 0;
  };
  sqlite3_exec(sqlite, "PRAGMA integrity_check", add, &found, nullptr);
  sqlite3_close(sqlite);
  return found == "ok" ? "" : found;
}

TEST("a killed writer loses nothing that it has stored and leaves whole records") {
  // The count lies in memory shared with the children, so it outlives the one that is killed.
  auto *stored = static_cast<volatile int *>(
      mmap(nullptr, sizeof(int), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
  for (const char *path : {"/tmp/db", "/var/db"}) {
    *stored = 0;
    TLIBCBdbClose(Database(path));
    for (int round = 0; round < 30; round++) {
      const int before = *stored;
      const pid_t pid = fork();
      if (pid == 0)
        for (PTLIBCBDB db = Database(path, TLIBC_BDB_WRITE);;) {
          // A number is counted only after its Set has returned, so whatever is counted must be in
          // the file. A kill between the two leaves one record more than counted, which the next
          // child stores again.
          if (Set(db, std::to_string(*stored), Large(*stored)) < 0) _exit(1);
          *stored = *stored + 1;
        }
      while (*stored < before + 3) usleep(100);
      // The delay grows from 0 to 841 microseconds, so that the kills fall at different points of
      // a change.
      usleep(static_cast<useconds_t>(round * 29));
      kill(pid, SIGKILL);
      int status;
      waitpid(pid, &status, 0);
      CHECK(WIFSIGNALED(status));
      for (int flags : {TLIBC_BDB_READ, TLIBC_BDB_WRITE}) {  // the second may put right what the first only sees
        PTLIBCBDB db = Database(path, flags);
        for (int i = before; i < *stored; i++) CHECK(Get(db, std::to_string(i)) == Large(i));
        const std::string last = Get(db, std::to_string(*stored));
        CHECK(last == "0x2000" || last == Large(*stored));
        TLIBCBdbClose(db);
      }
      EQUAL(Damage(path), "");
    }
  }
}

TEST("writers that are killed among others lose and mix up nothing") {
  constexpr int kWriters = 4, kKeys = 50;
  // next is set before a change and stored after it, so after a kill the record must match one of
  // the two. Zeroed memory from mmap means that no key has a record at first.
  struct Key {
    volatile int stored, next;  // the record's number, 0 for none, and the one that is being stored
  };
  void *shared = mmap(nullptr, sizeof(Key[kWriters][kKeys]), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
  auto *keys = static_cast<Key(*)[kKeys]>(shared);
  const auto name = [](int writer, int i) { return Format("%d-%d", writer, i); };
  const auto check = [&](PTLIBCBDB db, int writer) {
    for (int i = 0; i < kKeys; i++) {
      Key &key = keys[writer][i];
      const std::string found = Get(db, name(writer, i));
      const auto holds = [&](int number) { return found == (number ? Large(number) : "0x2000"); };
      // The change had reached the file before the kill but not yet this note of it, so the note
      // is brought up to date.
      if (holds(key.next)) key.stored = key.next;
      CHECK(holds(key.stored));
    }
  };
  const auto start = [&](int writer) {
    const pid_t pid = fork();
    if (pid != 0) return pid;
    PTLIBCBDB db = Database("/tmp/db", TLIBC_BDB_WRITE);
    check(db, writer);
    for (int number = getpid();; number++) {
      // 7 and 50 have no common factor, so 50 numbers in a row touch all 50 keys: 1000 gives key
      // 0, 1001 key 7, 1002 key 14.
      const int i = number * 7 % kKeys;
      Key &key = keys[writer][i];
      // Every third number deletes, but only a key that is stored, since deleting an absent one
      // fails. With 1002, a stored key 14 is deleted, while an absent one gets record 1002.
      key.next = key.stored && number % 3 == 0 ? 0 : number;
      CHECK((key.next ? Set(db, name(writer, i), Large(number)) : Delete(db, name(writer, i))) == 0);
      key.stored = key.next;
    }
  };
  const auto end = [](pid_t pid) {
    int status;
    kill(pid, SIGKILL);
    waitpid(pid, &status, 0);
    CHECK(WIFSIGNALED(status));
  };

  PTLIBCBDB db = Database("/tmp/db");
  pid_t pids[kWriters];
  for (int writer = 0; writer < kWriters; writer++) pids[writer] = start(writer);
  for (int round = 0; round < 100; round++) {
    // The pause grows up to 19503 microseconds (99 * 197), so writers are stopped both soon after
    // their start and in full run.
    usleep(static_cast<useconds_t>(round * 197 % 20000));
    end(pids[round % kWriters]);
    pids[round % kWriters] = start(round % kWriters);
  }
  // All must be dead before the last check, which reads and corrects the notes that they write.
  for (const pid_t pid : pids) end(pid);
  for (int writer = 0; writer < kWriters; writer++) check(db, writer);
  TLIBCBdbClose(db);
  EQUAL(Damage("/tmp/db"), "");
}

TEST("a full disk fails the change and harms nothing") {
  Shell("mkdir /tmp/small && mount -t tmpfs -o size=200k small /tmp/small");
  PTLIBCBDB db = Database("/tmp/small/db");
  int stored = 0;
  while (Set(db, std::to_string(stored), Large(stored)) == 0) stored++;
  EQUAL(TLIBCErrGet(), TLIBC_ERR_WRITE);
  CHECK(stored > 5);
  EQUAL(Get(db, std::to_string(stored)), "0x2000");
  for (int i = 0; i < stored; i++) CHECK(Get(db, std::to_string(i)) == Large(i));
  Shell("mount -o remount,size=1m /tmp/small");
  EQUAL(Set(db, std::to_string(stored), Large(stored)), 0);
  for (int i = 0; i <= stored; i++) CHECK(Get(db, std::to_string(i)) == Large(i));
  TLIBCBdbClose(db);
}

TEST("a database that had no room can be made when there is some") {
  Shell("mkdir /tmp/small && mount -t tmpfs -o size=4k small /tmp/small && echo > /tmp/small/full");
  // O_EXCL makes the second open fail if the first has left so much as an empty file behind.
  constexpr int kNew = O_RDWR | O_CREAT | O_EXCL;
  EQUAL(TLIBCBdbOpen("/tmp/small/db", kNew, 0), nullptr);
  Shell("mount -o remount,size=1m /tmp/small");
  PTLIBCBDB db = TLIBCBdbOpen("/tmp/small/db", kNew, 0);
  CHECK(db);
  EQUAL(TLIBCBdbClose(db), 0);
}

TEST("a database is to be rebuilt when a source has changed") {
  PTLIBCBDB db = Database("/tmp/db");
  EQUAL(TLIBCBdbIsNeedToRebuild(db, 0), 1);  // nothing is known yet
  EQUAL(TLIBCBdbConfSyncTimeSet(db, 1000), 0);
  EQUAL(TLIBCBdbIsNeedToRebuild(db, 1000), 0);
  // An earlier time counts as a change too: the times are compared for being equal, not for being
  // newer.
  EQUAL(TLIBCBdbIsNeedToRebuild(db, 999), 1);
  EQUAL(TLIBCBdbFileSyncTimeSet(db, "/tmp/users"), 0);  // missing: no failure
  EQUAL(TLIBCBdbIsNeedToRebuild(db, 1000), 0);
  Put("/tmp/users", "");
  EQUAL(TLIBCBdbIsNeedToRebuild(db, 1000), 1);
  EQUAL(TLIBCBdbFileSyncTimeSet(db, "/tmp/users"), 0);
  EQUAL(TLIBCBdbIsNeedToRebuild(db, 1000), 0);
  TLIBCBdbClose(db);

  // What a closed database has left in memory must not answer for what others have written since.
  for (const time_t modified : {1001, 1002, 1003}) {
    db = Database("/tmp/db", TLIBC_BDB_WRITE);
    EQUAL(TLIBCBdbIsNeedToRebuild(db, modified - 1), 0);
    TLIBCBdbClose(db);
    if (fork() == 0) _exit(TLIBCBdbConfSyncTimeSet(Database("/tmp/db", TLIBC_BDB_WRITE), modified) != 0);
    int status;
    wait(&status);
    EQUAL(status, 0);
    db = Database("/tmp/db", TLIBC_BDB_WRITE);
    EQUAL(TLIBCBdbIsNeedToRebuild(db, modified - 1), 1);
    TLIBCBdbClose(db);
  }
}

// A free machine takes a tenth of these times.
TEST("a hundred thousand records are stored and found quickly") {
  if (IsEmulated()) TestSkipped("the emulated processor is slow");
  PTLIBCBDB db = Database("/tmp/db");
  // 7919 shares no factor with 100000, so the keys are all different but come in scattered order:
  // 0, 7919, 15838 and so on.
  const auto key = [](int i) { return Format("%016d", i * 7919 % 100000); };
  clock_t start = clock();
  for (int i = 0; i < 100000; i++) Set(db, key(i), "name:x:1026:100:a description:/home/name:/bin/sh");
  printf("stored in %.1f us each\n", static_cast<double>(clock() - start) / 100000);
  CHECK(clock() - start < 30 * CLOCKS_PER_SEC);
  start = clock();
  // An error text such as "0x2000" has six characters, so more than ten means a found value.
  for (int i = 0; i < 10000; i++) CHECK(Get(db, key(i)).size() > 10);
  printf("found in %.1f us each\n", static_cast<double>(clock() - start) / 10000);
  CHECK(clock() - start < CLOCKS_PER_SEC);
  TLIBCBdbClose(db);
}

TEST("a database that is opened again is the file that is there by now") {
  for (const char *path : {"/tmp/db", "/tmp/new"}) {
    PTLIBCBDB db = Database(path);
    EQUAL(Set(db, "name", path), 0);
    EQUAL(TLIBCBdbClose(db), 0);
  }
  PTLIBCBDB db = Database("/tmp/db", TLIBC_BDB_WRITE), other = Database("/tmp/new", TLIBC_BDB_WRITE);
  EQUAL(Get(db, "name") + Get(other, "name"), "/tmp/db/tmp/new");
  EQUAL(TLIBCBdbClose(other), 0);
  EQUAL(TLIBCBdbClose(db), 0);
  // Renamed while no handle is open, so an answer of "/tmp/db" below could only come from
  // something kept under the old name.
  EQUAL(rename("/tmp/new", "/tmp/db"), 0);
  db = Database("/tmp/db", TLIBC_BDB_WRITE);
  EQUAL(Get(db, "name"), "/tmp/new");
  EQUAL(TLIBCBdbClose(db), 0);
  // Closing the last handles must also close their files. grep -c exits with 1 when it counts 0,
  // which || true hides.
  EQUAL(Shell("ls -l /proc/" + std::to_string(getpid()) + "/fd | grep -c -e /tmp/ -e databases || true"), "0\n");
  Put("/tmp/db", std::string(8192, 'x'));
  EQUAL(TLIBCBdbOpen("/tmp/db", TLIBC_BDB_WRITE, 0), nullptr);
}

TEST("a walk through a damaged database comes to an end") {
  PTLIBCBDB db = TLIBCBdbOpen("/etc/damaged.db", TLIBC_BDB_CREATE, 0);
  for (const char *key : {"alpha", "beta", "gamma", "zeta"}) EQUAL(TLIBCBdbSet(db, key, 5, "1", 1), 0);
  EQUAL(TLIBCBdbClose(db), 0);
  Shell("sed -i s/zeta/Zeta/ /etc/damaged.db");  // now the last one comes before all others
  db = TLIBCBdbOpen("/etc/damaged.db", TLIBC_BDB_READ, 0);
  void *key = nullptr, *value = nullptr;
  // From Zeta, a search for the next greater key leads to alpha again, which could go round for
  // ever; the limit of 100 ends the test in that case.
  int keyLength, valueLength, count = 0;
  while (count < 100 && TLIBCBdbCursorGet(db, 1, &key, &keyLength, &value, &valueLength) == 0) count++;
  CHECK(count < 100);
  EQUAL(TLIBCErrGet(), kErrRead);
  EQUAL(TLIBCBdbClose(db), 0);
}

TEST("a database that was cut is no smaller one") {
  PTLIBCBDB db = Database("/etc/cut.db"), open = Database("/etc/cut.db", TLIBC_BDB_READ);
  for (int i = 0; i < 500; i++) EQUAL(Set(db, std::to_string(i), std::string(100, 'x')), 0);
  EQUAL(TLIBCBdbClose(db), 0);
  Shell("truncate -s 40960 /etc/cut.db");
  // A lost record must come as an error of its own and not as "0x2000", which would say that it
  // was never stored.
  EQUAL(Get(open, "499"), "0x0A00");
  EQUAL(Next(open), "0x0A00");
  for (const int flags : {TLIBC_BDB_READ, TLIBC_BDB_WRITE, TLIBC_BDB_CREATE})
    EQUAL(TLIBCBdbOpen("/etc/cut.db", flags, 0), nullptr);
  EQUAL(TLIBCBdbClose(open), 0);
}
