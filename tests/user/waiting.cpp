// A change of accounts that waits for another program doesn't block processes that only look users up.
#include <crypt.h>
#include <poll.h>
#include <sys/wait.h>
#include <tebosdk/group.h>

#include <functional>
#include <thread>

#include "base/deadline.h"
#include "base/lock_file.h"
#include "tests/faults.h"
#include "tests/user/accounts.h"

namespace {

// Runs the work in a child and returns its process id at once. The child leaves by _exit,
// otherwise it would return into the test and go on with it as a second copy. Whoever calls this
// has to reap the child, with Stop or waitpid.
template <class Work>
pid_t Start(const Work &work) {
  const pid_t process = fork();
  if (process == 0) {
    work();
    _exit(0);
  }
  return process;
}

// Waits after the kill, so the process is gone, with its locks and open files, when this returns.
void Stop(pid_t process) {
  kill(process, SIGKILL);
  waitpid(process, nullptr, 0);
}

// Whether ann is found while the worker is at work.
void ExpectLookups(pid_t worker) {
  // Half a second is for the worker to reach the place where it waits. The result is compared only
  // after the worker is stopped, so a failed lookup doesn't leave it behind.
  usleep(500000);
  TEBOUSER *user = nullptr;
  const int result = TEBOUserGet("ann", &user);
  TEBOUserFree(user);
  Stop(worker);
  EQUAL(result, 0);
}

// The list is taken by value because a null has to be added to it: TEBOGroupAlloc gets no count,
// so the null marks the end.
int SetAdministrators(std::vector<const char *> members) {
  members.push_back(nullptr);
  TEBOGROUP *group = nullptr;
  EQUAL(TEBOGroupAlloc(&group, "administrators", 101, members.data()), 0);
  const int result = TEBOGroupSet("administrators", group);
  TEBOGroupFree(group);
  return result;
}

}  // namespace

TEST("users are looked up while somebody who changes accounts waits for vipw") {
  PutMachine({"ann"});
  // The lock is held until the test ends, as vipw would hold it, so no worker below can get past
  // it.
  const Fd editor = Open("/etc/.pwd.lock", O_WRONLY | O_CREAT, 0600);
  CHECK(SetLock(editor, F_WRLCK));
  const auto import = [] {
    TEBOUSER ann{};
    ann.szName = const_cast<char *>("ann");
    TEBOUSER *users[] = {&ann};
    char *hash = crypt("x", "$6$x$"), none[] = "XXXXXXXXXXXXXXXXXXXXXXXXXXXXXXXX", *nones[] = {none};
    TLIBUserImportPasswd(users, &hash, nones, nones, 1);
  };
  const char *const names[] = {"staff"};
  const auto files = [] { return Shell("cat /etc/passwd /etc/shadow /etc/group /etc/group_desc"); };
  // The workers are killed while they wait, so not a byte of the four files may differ in the end.
  const std::string before = files();
  for (const std::function<void()> &change : {std::function<void()>([] {
                                                Set({{nullptr, "new"}});
                                              }),
                                              {[] { Delete({"ann"}); }},
                                              {import},
                                              {[] { SetAdministrators({"ann"}); }},
                                              {[&] { TEBOGroupDelete(names, 1); }},
                                              {[] { TEBOGroupDescSet("staff", "x"); }}})
    ExpectLookups(Start(change));
  EQUAL(files(), before);
}

TEST("users are looked up while one is deleted who has the folder of a dead server in his home") {
  PutMachine({"ann", "bob"});
  PutHomes();
  Shell("mkdir -p /volume1/homes/bob/nas");
  // Hangs for 20 seconds, far longer than ExpectLookups takes, so the deletion is still busy with
  // the mount when ann is looked up.
  Put("/usr/tebo/bin/tebomount", "#!/bin/sh\nsleep 20\nexit 1\n");
  Put("/run/mounts",
      "20 1 0:20 / /volume1 rw - ext4 /dev/md2 rw\n21 20 0:21 / /volume1/homes/bob/nas rw - cifs //gone/x rw\n");
  ExpectLookups(Start([] {
    // Puts the made-up list over the worker's own view of its mounts. The command runs in another
    // process, but getpid is evaluated in the worker, so the path names the right one.
    Shell(Format("mount --bind /run/mounts /proc/%d/mountinfo", getpid()));
    Delete({"bob"});
  }));
}

TEST("users are looked up while one is deleted and a domain's server, whose users are connected, is slow") {
  PutMachine({"ann", "bob"});
  Put("/usr/tebo/etc/smb.conf", "[global]\n");
  Put("/usr/tebo/etc/teboservice.d/samba.cfg",
      "{\"auto_start\": \"yes\", \"init_job_map\": {\"upstart\": [\"smbd\"]}}");
  // The file it touches tells the test that the deletion has got as far as asking Samba. A fixed
  // wait could look up ann too early and prove nothing.
  Put("/usr/bin/smbstatus", "#!/bin/sh\ntouch /run/asked\nsleep 20\n");
  const pid_t worker = Start([] { Delete({"bob"}); });
  while (access("/run/asked", F_OK) != 0) usleep(10000);
  ExpectLookups(worker);
}

TEST("a deleted user doesn't stay connected though the process that deletes the user is killed with its group") {
  PutMachine({"ann", "bob"});
  Put("/usr/tebo/etc/smb.conf", "[global]\n");
  Put("/usr/tebo/etc/teboservice.d/samba.cfg",
      "{\"auto_start\": \"yes\", \"init_job_map\": {\"upstart\": [\"smbd\"]}}");
  // A child that only pauses plays the part of a Samba connection. As it is the test's own child,
  // waitpid tells whether it was ended: 0 means that it still runs.
  const auto connect = [] { return Start([] { pause(); }); };
  const auto await = [](const char *path) {
    while (access(path, F_OK) != 0) usleep(10000);
  };
  const pid_t ann = connect(), bob = connect();
  // The first call hangs, so the deletion is killed during it. The second, made by whoever goes on
  // with the work, reports itself and then waits for /run/read before it lists ann's and bob's
  // connections.
  Put("/usr/bin/smbstatus", Format("#!/bin/sh\n[ -e /run/asked ] || { touch /run/asked; sleep 20; }\n"
                                   "touch /run/asked-again; while [ ! -e /run/read ]; do sleep .1; done\n"
                                   "echo '{\"pid\": \"%d\", \"uid\": 1026, \"pid\": \"%d\", \"uid\": 1027}'\n",
                                   ann, bob));
  // The worker inherits the writing end. The reading end reports a hang-up only when no process
  // has the writing end any more, which shows whether a survivor still holds it.
  int client[2];
  CHECK(pipe2(client, O_CLOEXEC) == 0);
  const pid_t worker = Start([] {
    // With a group of its own, the worker can be killed together with its children without hitting
    // the test.
    setpgid(0, 0);
    // Holds up each child that the worker forks by a second, so a survivor that detaches itself
    // only after the fork has a late start.
    pthread_atfork(nullptr, nullptr, [] { usleep(1'000'000); });  // as on a busy machine
    Delete({"bob"});
  });
  // Without this the test's own copy would keep the pipe open and the poll below would run into
  // its time limit.
  close(client[1]);
  await("/run/asked");
  kill(-worker, SIGKILL);
  Stop(worker);
  await("/run/asked-again");
  pollfd end = {.fd = client[0], .events = POLLIN, .revents = 0};
  EQUAL(poll(&end, 1, 10'000), 1);  // a client of the killed process doesn't wait for who goes on
  // Only now may the second smbstatus answer, so the pipe was checked while the survivor was still
  // at work.
  Put("/run/read", "");
  for (Deadline patience(30); waitpid(bob, nullptr, WNOHANG) == 0;) CHECK(patience.Sleep());
  EQUAL(waitpid(ann, nullptr, WNOHANG), 0);
}

TEST("whenever a user's deletion or new number is cut off, only who is still the same stays connected") {
  const auto connect = [] { return Start([] { pause(); }); };
  const pid_t ann = connect();
  // Not const, unlike ann: whenever bob's connection is rightly ended, another process takes its
  // place for the next round.
  pid_t bob = connect();
  // Restores the accounts and writes smbstatus anew, since bob's process id may have changed.
  const auto put = [&] {
    PutMachine({"ann", "bob"});
    Put("/usr/bin/smbstatus",
        Format("#!/bin/sh\necho '{\"pid\": \"%d\", \"uid\": 1026, \"pid\": \"%d\", \"uid\": 1027}'\n", ann, bob));
  };
  put();
  Put("/usr/tebo/etc/teboservice.d/samba.cfg",
      "{\"auto_start\": \"yes\", \"init_job_map\": {\"upstart\": [\"smbd\"]}}");
  const auto check = [&](bool, bool) {
    // The watcher may still be completing the change, so nothing is judged before it has ended.
    // Zombies are left out, and the final true is there because grep fails when it counts 0.
    for (Deadline end(60); Shell("ps -eo stat,comm | grep -v ^Z | grep -c tebo-watcher || true") != "0\n";)
      CHECK(end.Sleep());
    TEBOUSER *user = nullptr;
    // A bob with another number is another user: after the change to 1050 the connection of 1027
    // has to end just as after a deletion.
    const bool isThere = TEBOUserGetLocal("bob", &user) == 0 && user->uid == 1027;
    TEBOUserFree(user);
    if (!isThere) {
      for (Deadline patience(30); waitpid(bob, nullptr, WNOHANG) == 0;) CHECK(patience.Sleep());
      bob = connect();
    }
    // Ann has to be connected in either case. Bob is too, either because his account was left as
    // it was or because he has just been connected again.
    for (const pid_t each : {ann, bob}) EQUAL(waitpid(each, nullptr, WNOHANG), 0);
    put();
  };
  SpoilEachWrite(
      kKilled, [] { return Delete({"bob"}) == "0 0000"; }, check, 31);
  SpoilEachWrite(
      kKilled,
      [] {
        return Set({{"bob", "bob", "x", -1, 1050}}) == "0 0000";
      },
      check, 31);
}

TEST("a killed change of the account files is completed, whatever its process had closed, or lost before") {
  constexpr char kJournal[] = "/etc/.tebouser.journal", kSmbPasswd[] = "/usr/tebo/etc/private/smbpasswd";
  // One journal entry, its parts separated by nulls: the file, the offset 0, the text expected
  // there and the text to put in its place. Completing it turns admin:1024 into admin:1025.
  constexpr char kHalfDone[] =
      "patch\0/usr/tebo/etc/private/smbpasswd\0"
      "0\0admin:1024\0admin:1025";
  const auto tell = [](const char *path) { close(creat(path, 0600)); };
  // Removes the file it has waited for, so each signal is used once and the next round doesn't
  // find an old one.
  const auto await = [](const char *path) {
    while (unlink(path) != 0) usleep(1000);
  };
  // Negative, so that the loop which closes descriptors does nothing for them. Of the others, 0
  // closes none, 1 closes standard input and 3 closes all three standard streams.
  constexpr int kLosesWatcher = -1, kIsSlow = -2;
  for (const int closed : {0, 1, 3, kLosesWatcher, kIsSlow}) {
    PutMachine({"ann"});
    const pid_t worker = Start([=] {
      // The first change leaves a watcher running, which is then killed. The second change has to
      // notice that and be watched all the same.
      if (closed == kLosesWatcher) {
        Set({{"ann", "ann"}});
        Shell("kill -9 $(ps -eo pid,comm | sed -n 's/ tebo-watcher//p')");
      }
      for (int fd = 0; fd < closed; fd++) close(fd);
      tell("/run/prepared");
      await("/run/locked");
      Set({{"ann", "ann"}});
    });
    await("/run/prepared");
    EQUAL(TLIBCFileLock(LOCK_USER | TLIBC_LOCK_EXCLUSIVE, 15), 0);  // for which the worker waits, and has the files
    tell("/run/locked");
    // Opened only to ask whether the worker has the account files. The journal must not be written
    // before that, or it would look like one left by an earlier process.
    const Fd files = Open("/etc/.pwd.lock", O_RDWR | O_CREAT, 0600);
    while (!IsLocked(files)) usleep(1000);
    // The length is given because the text contains nulls: as a plain string it would end after
    // "patch".
    Put(kJournal, {kHalfDone, sizeof kHalfDone});
    if (closed == kIsSlow) sleep(3);  // who watches ends when nothing goes on
    Stop(worker);
    // The journal disappears when the change is complete. The test still holds LOCK_USER here, so
    // whoever completes it can't be waiting for that lock.
    for (Deadline end(20); access(kJournal, F_OK) == 0;) CHECK(end.Sleep());
    CHECK(Text(kSmbPasswd).starts_with("admin:1025:"));
    TLIBCFileUnlock(LOCK_USER);
  }
}

TEST("who deletes a user lives on when the process that watches over it is killed") {
  PutMachine({"ann", "bob"});
  Put("/usr/tebo/etc/teboservice.d/samba.cfg",
      "{\"auto_start\": \"yes\", \"init_job_map\": {\"upstart\": [\"smbd\"]}}");
  // Kills the watcher in the middle of the deletion, at the moment when Samba is asked for its
  // connections.
  Put("/usr/bin/smbstatus", "#!/bin/sh\nkill -9 $(ps -eo pid,comm | sed -n 's/ tebo-watcher//p')\n");
  const pid_t worker = Start([] { EQUAL(Delete({"bob"}), "0 0000"); });
  int status;
  waitpid(worker, &status, 0);
  // A status of 0 means that the worker ended by itself and without an error; a signal would show
  // here as well.
  EQUAL(status, 0);
}

TEST("users are looked up while Samba's file is held by a program that hangs, and a change was cut off") {
  PutMachine({"ann"});
  constexpr char kJournal[] = "/etc/.tebouser.journal", kSmbPasswd[] = "/usr/tebo/etc/private/smbpasswd";
  // The first entry fits the file and the second doesn't, as no other:1024 stands at the start.
  // The second has to be passed over without undoing the first or keeping the journal forever.
  constexpr char kPatch[] =
      "patch\0/usr/tebo/etc/private/smbpasswd\0"
      "0\0admin:1024\0admin:1025\0"
      "patch\0/usr/tebo/etc/private/smbpasswd\0"
      "0\0other:1024\0other:1025";  // somebody has written something else there since
  Put(kJournal, {kPatch, sizeof kPatch});
  const Fd other = Open(kSmbPasswd, O_RDWR);
  CHECK(SetLock(other, F_WRLCK));
  const time_t start = time(nullptr);
  TEBOUSER *user = nullptr;
  // The lookup has to answer without the change being completed, since Samba's file can't be had.
  // The next one, after the unlock, completes it and removes the journal.
  EQUAL(TEBOUserGet("ann", &user), 0);
  CHECK(time(nullptr) - start < 20);
  SetLock(other, F_UNLCK);
  EQUAL(TEBOUserGet("ann", &user), 0);
  TEBOUserFree(user);
  CHECK(access(kJournal, F_OK) != 0 && Text(kSmbPasswd).starts_with("admin:1025:"));
}

// As `pdbedit -L | less` holds it.
TEST("users are looked up while somebody who changes one waits for Samba's file") {
  PutMachine({"ann"});
  const Fd other = Open("/usr/tebo/etc/private/smbpasswd", O_RDONLY);
  // A lock for reading is enough to keep a writer waiting, and it is held for as long as the loop
  // runs.
  CHECK(SetLock(other, F_RDLCK));
  const pid_t worker = Start([] { Set({{"ann", "ann", "new"}}); });
  // The loop ends only when the worker does, and the lock isn't released before that, so the
  // change has to give up by itself in the end.
  while (waitpid(worker, nullptr, WNOHANG) == 0) {
    TEBOUSER *user = nullptr;
    EQUAL(TEBOUserGet("ann", &user), 0);
    TEBOUserFree(user);
    usleep(100'000);
  }
  SetLock(other, F_UNLCK);
  EQUAL(Set({{"ann", "ann", "new"}}), "0 0000");
}

TEST("users are looked up while a school's are made") {
  PutMachine({"ann"});
  ExpectLookups(Start([] {
    // So many that making them takes longer than the half second before the lookup.
    constexpr size_t kUsers = 4000;
    std::vector<std::string> names;
    names.reserve(kUsers);
    for (size_t i = 0; i < kUsers; i++) names.push_back("user" + std::to_string(i));
    std::vector<Change> changes;
    changes.reserve(kUsers);
    // The pointers are taken only when the list of names is complete. A vector that grows moves
    // its strings, and short ones keep their text inside themselves, so earlier pointers would
    // dangle.
    for (const std::string &name : names) changes.push_back({nullptr, name.c_str()});
    Set(changes);
  }));
}

// Here a plug-in takes the time between the look at the users and their change.
TEST("what becomes of a user before he is changed or deleted stays so") {
  PutMachine({"ann", "bob"});
  Shell("sed -i 's,bob:/bin/sh,bob:/sbin/nologin,' /etc/passwd");
  // Installs a plug-in for the event that answers the question for its version and runs the
  // command when it is called with --pre, which is after the call has begun and before the files
  // change.
  const auto meanwhile = [](const char *event, const std::string &command) {
    Put(Format("/usr/libexec/%s/slow", event),
        "#!/bin/sh\n[ $1 != --sdk-mod-ver ] || exec echo 1.0\n[ $1 != --pre ] || " + command + "\n");
  };
  meanwhile("user_set", "chage -E 20 bob");
  EQUAL(SetAdministrators({"admin", "bob"}), 0);
  // Bob has got the shell of an administrator, and the expiry day 20 that chage set during the
  // call is still there.
  EQUAL(Shell("grep ^bob: /etc/shadow | cut -d: -f8; grep ^bob: /etc/passwd | cut -d: -f7"), "20\n/bin/sh\n");

  // Another account has bob's name by then.
  for (const char *event : {"user_set", "user_delete"})
    meanwhile(event, "sed -i s/^bob:x:1027:/bob:x:1050:/ /etc/passwd");
  const std::string shadow = Text("/etc/shadow");
  // Bob had 1027 when the call began and has 1050 when the files are to change, so the call is
  // refused rather than applied to somebody else.
  EQUAL(Set({{"bob", "bob"}}), "-1 1D00");
  // The plug-in did change the number although the call failed, so it is set back for the deletion
  // to begin with 1027 again.
  Shell("sed -i s/^bob:x:1050:/bob:x:1027:/ /etc/passwd");
  EQUAL(Delete({"bob"}), "-1 1D00");
  EQUAL(Text("/etc/shadow"), shadow);

  // When the call began, ann was not the last administrator.
  Put("/etc/group", "users:x:100:\nadministrators:x:101:ann,bob\n");
  meanwhile("user_delete", "sed -i s/ann,bob/ann/ /etc/group");
  EQUAL(Delete({"ann"}), "-1 2A00");
  EQUAL(TLIBCErrGet(), kErrNoAdministrator);
  EQUAL(Text("/etc/shadow"), shadow);
}

// Each of them sees the other one before it has the files.
TEST("of the last two administrators, who are deleted or end at once, one stays") {
  for (const bool ends : {false, true}) {
    PutMachine({"ann", "bob"});
    Put("/etc/group", "users:x:100:\nadministrators:x:101:ann,bob\n");
    // Left from the round before, the file would let the workers start before the lock is taken.
    unlink("/run/edited");
    const auto lose = [ends](const char *name) {
      return Start([=] {
        while (access("/run/edited", F_OK) != 0) usleep(10000);
        // Day 20 is 1970/1/21, long past, so an account that gets it has ended and no longer
        // counts as an administrator.
        ends ? Set({{name, name, "x", 20}}) : Delete({name});
      });
    };
    // Both are forked before the test opens the lock's file. Otherwise they would inherit that
    // descriptor, and the search through /proc below would succeed at once.
    const pid_t both[] = {lose("ann"), lose("bob")};
    const Fd editor = Open("/etc/.pwd.lock", O_WRONLY | O_CREAT, 0600);
    CHECK(SetLock(editor, F_WRLCK));
    Put("/run/edited", "");
    // A worker that has the file open has come as far as the lock. Only when both have is it
    // released, so they compete with what they saw before.
    for (const pid_t each : both)
      while (Shell(Format("ls -l /proc/%d/fd 2>&1 || true", each)).find("/etc/.pwd.lock") == std::string::npos)
        usleep(10000);
    SetLock(editor, F_UNLCK);
    for (const pid_t each : both) waitpid(each, nullptr, 0);
    EQUAL(TEBOGroupTotalValidLocalAdmin(), 1);
  }
}

TEST("who kills a process by its name leaves the one that completes its changes") {
  PutMachine({"ann"});
  // Counts the processes that have the test's own name, as killall would find them. A helper that
  // kept this name would raise the number after the change.
  const auto count = [] { return Shell(Format("ps -eo comm | grep -c -x \"$(cat /proc/%d/comm)\"", getpid())); };
  const std::string before = count();
  EQUAL(Set({{"ann", "ann"}}), "0 0000");
  EQUAL(count(), before);
}

TEST("what the library keeps open is no forked child's, and no daemon's that closes all files") {
  PutMachine({"ann"});
  EQUAL(Set({{"ann", "ann"}}), "0 0000");
  const auto count = [](const char *path) {
    return Shell(Format("ls -l /proc/%d/fd | grep -c %s || true", getpid(), path));
  };
  // One descriptor stays open between calls. In the child below the same count runs with the
  // child's own getpid and has to be 0.
  EQUAL(count("/etc/.pwd.lock"), "1\n");
  const pid_t child = fork();
  if (child == 0) _exit(count("/etc/.pwd.lock") == "0\n" ? 0 : 1);  // else it would hold its parent's locks
  int status;
  waitpid(child, &status, 0);
  EQUAL(status, 0);

  // The numbers that the library remembers now belong to other files, as open takes the lowest
  // free ones. If it trusted or closed them, the change would fail or fewer than 20 would be left.
  for (int fd = 3; fd < 100; fd++) close(fd);
  for (int i = 0; i < 20; i++) open("/etc/passwd", O_RDONLY);
  EQUAL(Set({{"ann", "anna"}}), "0 0000");
  EQUAL(count("/etc/passwd"), "20\n");
}

TEST("a worker that is forked while another thread changes accounts doesn't have the account files") {
  PutMachine({"ann", "bob"});
  const auto tell = [](const char *path) { close(creat(path, 0600)); };
  const auto await = [](const char *path) {
    while (access(path, F_OK) != 0) usleep(1000);
  };
  const Fd files = Open("/etc/.pwd.lock", O_RDWR | O_CREAT, 0600);
  const pid_t caller = fork();
  if (caller == 0) {
    Set({{"ann", "ann"}});  // from now on the lock's file is open
    tell("/tmp/changed");
    await("/tmp/accounts-locked");
    std::thread([] { Set({{"bob", "bob"}}); }).detach();
    while (!IsLocked(files)) usleep(1000);
    // The child is a copy of the calling thread alone. The thread that would release the files
    // doesn't exist in it, so a copied lock would never be given back.
    if (fork() == 0) {
      await("/tmp/caller-killed");
      tell(Set({{"ann", "anna"}}) == "0 0000" ? "/tmp/renamed" : "/tmp/refused");
      for (;;) pause();
    }
    tell("/tmp/forked");
    for (;;) pause();
  }
  await("/tmp/changed");
  EQUAL(TLIBCFileLock(LOCK_USER | TLIBC_LOCK_EXCLUSIVE, 15), 0);  // the thread waits for it, and has the files
  tell("/tmp/accounts-locked");
  await("/tmp/forked");
  Stop(caller);
  TLIBCFileUnlock(LOCK_USER);
  // Succeeds only if the lock went away with the killed caller; a copy in the worker would keep it
  // until the time is up.
  for (Deadline end(30); !SetLock(files, F_WRLCK);) CHECK(end.Sleep());
  tell("/tmp/caller-killed");
  // The worker is told to rename ann while the test has the files. A rename within this second
  // would mean that it believes it holds them itself.
  sleep(1);
  CHECK(access("/tmp/renamed", F_OK) != 0);
  SetLock(files, F_UNLCK);
  await("/tmp/renamed");
}
