/*
 * Checks how a file is changed as a whole: read under a lock, altered by a callback, and put in
 * place with its owner, mode and access list kept. Many tests use Add, which appends one x per
 * change, so that the length of the file tells how many changes survived. Forked children play
 * other users, rival holders of the lock and killed writers, and mostly report back through their
 * exit status.
 */
#include "base/change.h"

#include <sys/wait.h>
#include <thread>

#include "tests/faults.h"
#include "tests/forking_thread.h"
#include "tests/test.h"

namespace {

// Runs act in a child that has become user for good and gives its result as the exit status, which
// holds 0 to 255; 99 means that the child could not become that user.
template <class Act>
int ActAs(uid_t user, Act act) {
  const pid_t pid = fork();
  // The group goes first, since without root's rights it could no longer be changed.
  if (pid == 0) _exit(setresgid(user, user, user) == 0 && setresuid(user, user, user) == 0 ? act() : 99);
  int status = 0;
  waitpid(pid, &status, 0);
  return WEXITSTATUS(status);
}

int Add(const std::string &path, int seconds = 30) {
  return ChangeFile(path, [](std::string &text) { return text += "x", true; }, {.create = true, .seconds = seconds});
}

}  // namespace

TEST("processes and threads that change a file at once lose nothing") {
  Shell("mkdir -m 777 /tmp/all && mkdir /tmp/mine && touch /tmp/all/file /tmp/mine/file && chown -R 1000 /tmp/*/");
  for (const std::string path : {"/etc/file", "/tmp/file", "/tmp/mine/file", "/tmp/all/file"}) {
    const bool users = path.starts_with("/tmp/") && path != "/tmp/file";
    std::vector<pid_t> writers;
    for (const uid_t user : {0, 0, users ? 1000 : 0, users ? 1000 : 0}) {
      const pid_t pid = fork();
      if (pid == 0) {
        if (setuid(user) != 0) _exit(99);
        // An exit status keeps only the low eight bits, and a code such as 0x2000 would pass as 0
        // there, so its high byte is handed over.
        const auto add = [&] {
          for (int i = 0; i < 20; i++)
            if (const int code = Add(path)) _exit(code >> 8);
        };
        std::thread other(add);
        add();
        other.join();
        _exit(0);
      }
      writers.push_back(pid);
    }
    for (const pid_t pid : writers) {
      int status = 0;
      waitpid(pid, &status, 0);
      EQUAL(status, 0);
    }
    // Four processes with two threads of 20 changes each make 160.
    EQUAL(Text(path).size(), 160);
  }
  EQUAL(Shell("find /tmp -name '.*'"), "");  // no lock file stays behind
}

TEST("only who may write a file can keep others from writing it") {
  Put("/etc/mine", "");
  EQUAL(ActAs(1000, [] { return Add("/etc/mine", 0) == TLIBC_ERR_OPEN && errno == EACCES; }), 1);
  // What a user can do to the lock's file, and to the file and its folder, stops nobody.
  EQUAL(ActAs(1000,
              [] {
                // The locks are held in the background for nine seconds, while each Add below may
                // wait for none. The status is that of the last command, ln, so it doesn't matter
                // here whether mv and rm succeed.
                return system(
                    "flock /etc sleep 9 & flock -s /etc/mine sleep 9 & flock /run/tebosdk.lock sleep 9 & "
                    "mv /run/tebosdk.lock /run/other; rm -f /run/tebosdk.lock; ln -s /etc/passwd /tmp/.new.lock");
              }),
        0);
  usleep(200000);
  EQUAL(Add("/etc/mine", 0), 0);
  EQUAL(Add("/tmp/new", 0), 0);
}

TEST("a file under change waits for nobody else's, and not for ever") {
  Put("/etc/a", "a");
  FileChange held("/etc/a");
  CHECK(held);
  EQUAL(Add("/etc/a"), 0);  // its holder can take it again
  held.text += "b";
  if (fork() == 0) {  // a forked child does not hold it, nor does its end let it go
    const bool right = Add("/etc/a", 0) == TLIBC_ERR_LOCK && Add("/etc/b", 0) == 0;
    // Called by hand because _exit runs no destructors; the parent's lock must survive this, as
    // the next ActAs shows.
    held.~FileChange();
    _exit(right ? 0 : 1);
  }
  int status = 0;
  wait(&status);
  EQUAL(status, 0);
  EQUAL(ActAs(0, [] { return Add("/etc/a", 1) == TLIBC_ERR_LOCK; }), 1);
  EQUAL(held.Save(), 0);
  // The x of the inner Add is gone, for Save writes the text that held read at first, with its own
  // b.
  EQUAL(Text("/etc/a"), "ab");
}

TEST("a file is changed as a whole, through links, with its owner and mode") {
  Put("/etc/real", "old");
  Shell("chown 7:8 /etc/real && chmod 640 /etc/real && ln -s real /etc/link");
  EQUAL(ChangeFile("/etc/link", [](std::string &text) { return text += " and new", true; }), 0);
  // A callback that gives false leaves the file alone, and that is no failure.
  EQUAL(ChangeFile("/etc/link", [](std::string &text) { return text = "never", false; }), 0);
  EQUAL(Text("/etc/real"), "old and new");
  EQUAL(Shell("stat -c '%F %u:%g %a' /etc/link /etc/real"), "symbolic link 0:0 777\nregular file 7:8 640\n");
  EQUAL(ChangeFile("/etc/none", [](std::string &) { return true; }), TLIBC_ERR_OPEN);
  EQUAL(errno, ENOENT);
  EQUAL(ChangeFile("/etc/none", [](std::string &text) { return text = "1", true; }, {.create = true, .mode = 0600}), 0);
  EQUAL(Shell("stat -c %a /etc/none"), "600\n");
}

TEST("a file that is replaced lets in whom it let in before, at no moment more") {
  // The folder would let eve into all that is new.
  Shell(
      "mkdir /tmp/keys && setfacl -m d:u:1005:rw /tmp/keys && cd /tmp/keys && touch plain listed && setfacl -b plain "
      "&& "
      "chmod 640 plain && chown 7:8 * && setfacl -b -m u:1001:rw,g::- listed && chmod 4660 listed");
  // With an access list, the group digit of the mode shows the list's mask: listed reads 4660
  // though its group may do nothing. Keeping the mode without the list would thus let the group
  // in.
  const std::string all = "cd /tmp/keys && getfacl -n plain listed && stat -c %a *", before = Shell(all);
  for (const char *path : {"/tmp/keys/plain", "/tmp/keys/listed"}) EQUAL(Add(path), 0);
  EQUAL(Shell(all), before);

  // A file that can't have the list stays shut: its mode alone would open it to the group.
  Shell("mkdir /tmp/plain && mount -t ramfs none /tmp/plain");
  const Fd fresh = Open("/tmp/plain/listed", O_RDWR | O_CREAT, 0600);
  struct stat old;
  EQUAL(stat("/tmp/keys/listed", &old), 0);
  CHECK(!KeepRights("/tmp/keys/listed", old, fresh));
  EQUAL(Shell("stat -c %a /tmp/plain/listed"), "600\n");
  EQUAL(Add("/tmp/plain/listed"), 0);
}

TEST("a file that can't be replaced stays as it was, and nothing stays beside it") {
  Shell(
      "mkdir /tmp/small && mount -t tmpfs -o size=64k,mode=755 small /tmp/small && cd /tmp/small && echo old | tee "
      "file > many "
      "&& "
      "mkfifo pipe && mkdir folder && seq -f 'u:%g:r' 600 > /tmp/users && setfacl -M /tmp/users many && "
      "ln -s /tmp/small/file /tmp/link && ln -s file link");
  const struct {
    const char *path;
    size_t size;
    // With kReplace the link itself gives way to a new file, which is why link reads x below while
    // its target still says old.
    Links links;
    int code;
  } cases[] = {{"/tmp/small/file", 1 << 20, Links::kFollow, TLIBC_ERR_WRITE},
               {"/tmp/small/many", 1, Links::kFollow, TLIBC_ERR_WRITE},  // more than its list can be kept of
               {"/tmp/small/pipe", 1, Links::kFollow, TLIBC_ERR_OPEN},
               {"/tmp/link", 1, Links::kFollow, TLIBC_ERR_OPEN},  // which anybody may have put there
               {"/tmp/small/folder", 1, Links::kReplace, TLIBC_ERR_RENAME},
               {"/tmp/small/link", 1, Links::kReplace, 0}};
  // The path in front of both codes names the case when a comparison fails.
  for (const auto &[path, size, links, code] : cases)
    EQUAL(path + std::to_string(ReplaceFile(path, std::string(size, 'x'), 0600, links)), path + std::to_string(code));
  EQUAL(Add("/tmp/small/pipe"), TLIBC_ERR_OPEN);  // nobody will ever write into it
  EQUAL(Shell("cd /tmp/small && ls -A && cat file many link"), "file\nfolder\nlink\nmany\npipe\nold\nold\nx");

  // Only the folder's sync may fail unnoticed, and there is a try in peace.
  int successes = 0;
  SpoilEachWrite(
      kRefused, [] { return ReplaceFile("/tmp/small/file", "new") == 0; },
      [&](bool, bool worked) { successes += worked; }, 1);
  CHECK(successes <= 2);
}

TEST("what a killed writer left goes with the next change, what a living one writes stays") {
  Put("/etc/mine", "");
  Put("/etc/.mine.new1", "half"), Put("/etc/.mine.new2", "hal"), Put("/etc/.mine.new9", "another's");
  const Fd living = Open("/etc/.mine.new1", O_RDWR);
  // The lock is what marks new1 as still being written; new2 has none and goes at once, and new1
  // follows after the unlock.
  EQUAL(flock(living.Get(), LOCK_EX), 0);
  EQUAL(Add("/etc/mine"), 0);
  EQUAL(Shell("cd /etc && ls -d .mine*"), ".mine.new1\n.mine.new9\n");
  EQUAL(flock(living.Get(), LOCK_UN), 0);
  EQUAL(Add("/etc/mine"), 0);
  EQUAL(Shell("cd /etc && ls -d .mine*"), ".mine.new9\n");
  EQUAL(Text("/etc/mine"), "xx");
}

TEST("who looks at the seconds of a file's time sees each change") {
  Put("/etc/a", "");
  std::string seen = Shell("stat -c %Y /etc/a");
  for (int i = 0; i < 4; i++) {
    EQUAL(ChangeFile("/etc/a", [](std::string &text) { return text += 'x', true; }), 0);
    const std::string now = Shell("stat -c %Y /etc/a");
    // Four changes may fall into one second, so the file's time must move on by at least a whole
    // second with each.
    CHECK(ParseNumber<int64_t>(now) > ParseNumber<int64_t>(seen));
    seen = now;
  }
}

TEST("a killed process has no lock any more, though a worker that another thread of it has forked stays, and a tool") {
  if (IsEmulated()) TestSkipped("the emulator crashes when two threads fork at once");
  const pid_t holder = fork();
  if (holder == 0) {
    const ChangeLock lock("/etc/hosts", 0);
    const ForkingThread forker(1000000);
    // The tool and the forked worker may outlive the kill and must not keep the lock alive.
    if (fork() == 0) execl("/bin/sleep", "sleep", "100", nullptr);
    // Written only once the lock is held, so the parent's first try must fail.
    Put("/run/held", "");
    pause();
  }
  while (access("/run/held", F_OK) != 0) usleep(1000);
  EQUAL(ChangeLock("/etc/hosts", 0).Code(), TLIBC_ERR_LOCK);
  kill(holder, SIGKILL);
  waitpid(holder, nullptr, 0);
  EQUAL(ChangeLock("/etc/hosts", 10).Code(), 0);  // the tool may be about to begin
}
