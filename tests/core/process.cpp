#include <sched.h>
#include <signal.h>
#include <sys/wait.h>

#include "tests/test.h"

// Starts a program in the background and waits until it is there.
static pid_t StartDaemon(const char *path, const char *argument, uid_t user = 0) {
  const pid_t pid = fork();
  if (pid == 0) {
    if (setuid(user) == 0) execl(path, path, argument, nullptr);
    _exit(1);
  }
  for (int i = 0; i < 500; i++, usleep(10000)) {
    pid_t pids[8];
    const int count = TLIBCPs(path, pids, 8);
    if (std::find(pids, pids + count, pid) != pids + count) return pid;
  }
  TestFailed(__FILE__, __LINE__, std::string("can't start ") + path);
}

TEST("processes are found by base name, full path and the path's end") {
  Shell(
      "mkdir -p /usr/tebo/sbin && cp /bin/sleep /usr/tebo/sbin/usbipd && ln -s /usr/tebo/sbin /sbin2 && mkfifo "
      "/tmp/usbipd");
  Put("/usr/tebo/sbin/indexer", "#!/bin/sh\nread _ < /tmp/usbipd\n");  // waits, and starts nothing
  const pid_t program = StartDaemon("/usr/tebo/sbin/usbipd", "100");
  const pid_t script = StartDaemon("/usr/tebo/sbin/indexer", "100");
  StartDaemon("/bin/cat", "/tmp/usbipd");  // waits for somebody to write

  const struct {
    const char *name;
    pid_t pid;
  } cases[] = {
      {"usbipd", program},
      {"/usr/tebo/sbin/usbipd", program},
      {"/sbin2/usbipd", program},
      {"indexer", script},
      {"/usr/tebo/sbin/indexer", script},
      {"usbip", 0},
      {"sbin/usbipd", 0},
      {"/usr/sbin/usbipd", 0},
  };
  for (const auto &test : cases) {
    pid_t pids[4] = {};
    EQUAL(TLIBCPs(test.name, pids, 4), test.pid ? 1 : 0);
    EQUAL(pids[0], test.pid);
    EQUAL(TLIBCBlProcessIsAlive(test.name), test.pid ? 1 : 0);
  }
  EQUAL(TLIBCIsProcAlive("/usbipd"), 1);
  EQUAL(TLIBCIsProcAlive("/ipd"), 0);
  EQUAL(TLIBCErrGet(), 0);

  pid_t one;
  StartDaemon("/usr/tebo/sbin/usbipd", "101");
  EQUAL(TLIBCPs("usbipd", &one, 1), 1);  // no more than there is room for

  // One that was started by another name, and whose program is replaced while it runs.
  Shell("cp /bin/sleep /tmp/old");
  if (fork() == 0) _exit(execl("/tmp/old", "renamed", "100", nullptr));
  while (!TLIBCBlProcessIsAlive("/tmp/old")) usleep(10000);
  unlink("/tmp/old");
  EQUAL(TLIBCBlProcessIsAlive("/tmp/old"), 1);
}

TEST("all processes of a name are ended, stubborn ones too") {
  Shell("cp /bin/sleep /tmp/weak; cp /bin/sleep /tmp/stubborn; cp /bin/sleep /tmp/other");
  StartDaemon("/tmp/weak", "100");
  signal(SIGTERM, SIG_IGN);  // the programs inherit that
  StartDaemon("/tmp/stubborn", "100");
  StartDaemon("/tmp/stubborn", "100");
  const pid_t other = StartDaemon("/tmp/other", "100");
  EQUAL(TLIBCKill("/tmp/weak", 1), 0);
  EQUAL(TLIBCBlProcessIsAlive("weak"), 0);
  EQUAL(TLIBCKill("stubborn", 1), 0);
  EQUAL(TLIBCBlProcessIsAlive("stubborn"), 0);
  EQUAL(TLIBCProcAlive(other), 1);
  EQUAL(TLIBCKill("stubborn", 1), 0);  // none is no failure
}

TEST("a container's daemons are found there and by nobody outside, and go on when the machine's own end") {
  Shell("cp /bin/sleep /tmp/cupsd");
  const pid_t container = fork();
  if (container == 0) {
    CHECK(unshare(CLONE_NEWPID | CLONE_NEWNS) == 0);
    const pid_t first = fork();
    if (first == 0) {
      Shell("mount --make-rprivate / && mount -t proc proc /proc");
      const pid_t daemon = StartDaemon("/tmp/cupsd", "100");
      Put("/run/started", "");
      int status;
      _exit(waitpid(daemon, &status, 0) == daemon);
    }
    _exit(waitpid(first, nullptr, 0) != first);
  }
  while (access("/run/started", F_OK) != 0) usleep(10000);
  EQUAL(TLIBCIsProcAlive("/cupsd"), 0);
  const pid_t own = StartDaemon("/tmp/cupsd", "100");
  pid_t pids[4];
  EQUAL(TLIBCPs("cupsd", pids, 4), 1);
  EQUAL(pids[0], own);
  EQUAL(TLIBCKill("cupsd", 1), 0);
  EQUAL(waitpid(own, nullptr, 0), own);
  EQUAL(Shell("pgrep -c cupsd"), "1\n");
}

TEST("a process is alive until it ends, whoever's it is") {
  const pid_t child = fork();
  if (child == 0) pause();
  EQUAL(TLIBCProcAlive(child), 1);
  kill(child, SIGKILL);
  siginfo_t info;
  waitid(P_PID, child, &info, WEXITED | WNOWAIT);
  EQUAL(TLIBCProcAlive(child), 0);  // though nobody has reaped it yet
  EQUAL(TLIBCProcAlive(0), 0);
  EQUAL(TLIBCProcAlive(-1), 0);
  const pid_t self = getpid();
  CHECK(setuid(65534) == 0);
  const pid_t stranger = fork();
  if (stranger == 0) _exit(TLIBCProcAlive(self));
  int status = 0;
  waitpid(stranger, &status, 0);
  EQUAL(WEXITSTATUS(status), 1);
}

TEST("a pid file gives the first number in it") {
  const struct {
    const char *text;
    int pid;
  } cases[] = {{"1234\n", 1234},   {"  77 \n/var/data\n5432\n", 77}, {"", -1}, {"none\n", -1}, {"0", -1}, {"-7", -1},
               {"99999999999", -1}};
  for (const auto &test : cases) {
    Put("/run/test.pid", test.text);
    EQUAL(TLIBCReadPidFile("/run/test.pid"), test.pid);
  }
  TLIBCErrSetEx(0, "", 0);
  EQUAL(TLIBCReadPidFile("/run/none.pid"), 0);
  EQUAL(TLIBCErrGet(), 0);
  EQUAL(TLIBCProcAliveByPidFile("/run/none.pid"), 0);
  EQUAL(TLIBCProcSignalByPidFile("/run/none.pid", SIGKILL), -1);
  EQUAL(TLIBCProcSignalByPidFile("/run/test.pid", SIGKILL), -1);
}

TEST("a pid file of one's own can be signalled and replaces what was there") {
  Put("/etc/precious", "text");
  Shell("ln -s /etc/precious /tmp/own.pid");
  EQUAL(TLIBCProcPidFileCreate("/tmp/own.pid"), 0);
  EQUAL(Text("/etc/precious"), "text");
  EQUAL(TLIBCReadPidFile("/tmp/own.pid"), getpid());
  EQUAL(TLIBCProcAliveByPidFile("/tmp/own.pid"), 1);
  static bool reached = false;
  signal(SIGUSR1, [](int) { reached = true; });
  EQUAL(TLIBCProcSignalByPidFile("/tmp/own.pid", SIGUSR1), 0);
  CHECK(reached);
  EQUAL(TLIBCProcPidFileCreate("/no/such/folder/own.pid"), -1);
}

TEST("a process's record names its parent, its program and its user") {
  Shell("cp /bin/sleep '/tmp/a very long program name'");
  const pid_t child = StartDaemon("/tmp/a very long program name", "100", 65534);
  const Heap<TLIBCPROC> record(TLIBCProcGetByPid(child));
  CHECK(record);
  EQUAL(record->pid, child);
  EQUAL(record->parent, getpid());
  EQUAL(record->name, "a very long pro");
  EQUAL(record->uid, 65534);
  EQUAL(TLIBCProcGetByPid(0x7FFFFFFF), nullptr);
}
