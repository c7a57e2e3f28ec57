/*
 * Runs real programs through the library's exec, popen, timed and fork calls and compares status,
 * output, signals and leftover children with what a caller may expect. Several cases first fork a
 * caller of their own, because they change or inspect what belongs to a whole process, such as its
 * descriptors or its set of children. That caller puts its verdict into its exit status, and the
 * case expects 0. Cases with a second thread let it wait or fork meanwhile, and repeat their step
 * so that the two meet.
 */
#include <signal.h>
#include <sys/mman.h>
#include <sys/time.h>
#include <sys/wait.h>
#include <syslog.h>
#include <time.h>

#include <atomic>
#include <thread>

#include "base/deadline.h"
#include "base/pipe.h"
#include "tests/emulated.h"
#include "tests/forking_thread.h"
#include "tests/machine/disks.h"

TEST("a run gives the exit status unchanged") {
  // 255, 254 and 253 are what -1, -2 and -3 become when cut to a byte, so they show that a high
  // status is not mistaken for a failure.
  for (const int status : {0, 1, 127, 253, 254, 255}) {
    const std::string script = Format("exit %d", status);
    EQUAL(TLIBCExec("/bin/sh", "-c", script.c_str(), nullptr), status);
    EQUAL(TLIBCExecl("/bin/sh", 0xBB, "-c", script.c_str(), nullptr), status);
  }
  EQUAL(TLIBCErrGet(), 0);
}

TEST("a program that can't be started or was killed gives a negative result") {
  const char *const none[] = {nullptr};
  EQUAL(TLIBCExec("/no/such/tool", nullptr), -1);
  EQUAL(errno, ENOENT);
  EQUAL(TLIBCErrGet(), kErrCommand);
  // This file exists but may not be executed, so errno differs from that of an absent program.
  EQUAL(TLIBCExecv("/etc/passwd", none, 1), -1);
  EQUAL(errno, EACCES);
  EQUAL(TLIBCTimedExecWithEnv("/no/such/tool", none, nullptr, 5), -1);
  EQUAL(TLIBCPopenv("/no/such/tool", none, "r"), nullptr);
  EQUAL(TLIBCExecl("/no/such/tool", 0xB3, nullptr), -1);
  CHECK(TLIBCExec("/bin/sh", "-c", "kill -9 $$", nullptr) < 0);
  // Without children waitpid fails at once, while a zombie of one of the starts above would give
  // its pid.
  EQUAL(waitpid(-1, nullptr, 0), -1);  // nothing is left behind
}

TEST("an argument vector may begin with the path or with the first argument") {
  // $# counts what follows the name, here "a b" and the empty string, so 2. An argument split at
  // its blank would give 3, a dropped empty one 1.
  const char *const full[] = {"/bin/sh", "-c", "exit $#", "name", "a b", "", nullptr};
  EQUAL(TLIBCExecv("/bin/sh", full, 1), 2);
  EQUAL(TLIBCExecv("/bin/sh", full + 1, 1), 2);
}

TEST("a program gets standard signals and no descriptor of the caller's") {
  // Ignored signals and the blocked mask survive an exec, while a handler falls back to the
  // default, so the first two have to be reset for the program.
  signal(SIGPIPE, SIG_IGN);
  signal(SIGUSR1, [](int) {});
  sigset_t set;
  sigfillset(&set);
  sigprocmask(SIG_BLOCK, &set, nullptr);
  for (int i = 0; i < 20; i++) CHECK(open("/dev/null", O_RDONLY) >= 0);
  // With 0 free, the next descriptor opened gets that number, yet the program must still find its
  // own 0, 1 and 2.
  close(STDIN_FILENO);
  // The last digits stand for signals 1 to 28: some programs leave the C library's own ones ignored, as make does.
  FILE *output = TLIBCPopen(
      "/bin/sh", "-c", "ls /proc/$$/fd; exec sed -nE 's/^(SigBlk|SigIgn).*(.{7})$/\\1 \\2/p' /proc/$$/status", nullptr);
  const auto text = ReadAll(fileno(output));
  EQUAL(TLIBCPclose(output), 0);
  // ls is a process of its own and lists the shell's table, so the descriptor it reads the folder
  // with is not among the three.
  EQUAL(text->substr(0, text->find("Sig")), "0\n1\n2\n");
  // An emulator has signals of its own to block.
  EQUAL(text->substr(text->find(IsEmulated() ? "SigIgn" : "SigBlk")),
        std::string(IsEmulated() ? "" : "SigBlk 0000000\n") + "SigIgn 0000000\n");
}

TEST("a program does not read what is its caller's to read") {
  Put("/tmp/input", "mine");
  const Fd input = Open("/tmp/input", O_RDONLY);
  dup2(input.Get(), STDIN_FILENO);
  // read gives 1 at the end of its input. If the program shared descriptor 0, it would give 0 and
  // move the common offset past the m.
  EQUAL(TLIBCExec("/bin/bash", "-c", "read -rn1 letter", nullptr), 1);
  const auto rest = ReadAll(STDIN_FILENO);
  EQUAL(*rest, "mine");
}

TEST("a run is silent, and its output can be read whole") {
  // The real output is kept aside, as descriptor 1 leads to the file while the program runs.
  const Fd own(dup(STDOUT_FILENO));
  const Fd file(creat("/tmp/output", 0600));
  dup2(file.Get(), STDOUT_FILENO);
  TLIBCExec("/bin/echo", "text", nullptr);
  dup2(own.Get(), STDOUT_FILENO);
  EQUAL(Text("/tmp/output"), "");

  // So many bytes do not fit into a pipe, so the shell can end only once they are read.
  FILE *large = TLIBCPopen("/bin/sh", "-c", "head -c 5000000 /dev/zero; exit 3", nullptr);
  FILE *endless = TLIBCPopen("/usr/bin/yes", nullptr);
  CHECK(large && endless);
  EQUAL(ReadAll(fileno(large))->size(), 5000000);
  EQUAL(fgetc(endless), 'y');
  EQUAL(WEXITSTATUS(TLIBCPclose(large)), 3);
  // The reading end has to be closed before the wait. Then yes dies of SIGPIPE, while in the other
  // order it would block on a full pipe and the wait would have no end.
  EQUAL(WTERMSIG(TLIBCPclose(endless)), SIGPIPE);
  EQUAL(TLIBCPclose(nullptr), -1);
}

TEST("what a program complains of is no part of its output, whatever its caller has closed") {
  // The bits of closed stand for descriptors 0 to 2: 5, for example, closes 0 and 2 and leaves 1
  // open. What is opened next takes the lowest free number, so a pipe can land where the program
  // expects a standard stream.
  for (int closed = 0; closed < 8; closed++) {
    const pid_t caller = fork();
    if (caller == 0) {
      for (int fd = 0; fd <= STDERR_FILENO; fd++)
        if (closed >> fd & 1) close(fd);
      FILE *output = TLIBCPopen("/bin/sh", "-c", "echo complaint >&2; echo text", nullptr);
      _exit(output && ReadAll(fileno(output)) == "text\n" && TLIBCPclose(output) == 0 ? 0 : 1);
    }
    // With -1 to begin with, a waitpid that fails can't pass for status 0.
    int status = -1;
    waitpid(caller, &status, 0);
    EQUAL(status, 0);
  }
}

TEST("a program that takes too long ends with its children") {
  // One sleep runs in the background and one in front, so killing just the process that was
  // started would leave at least one of them.
  const char *const slow[] = {"-c", "sleep 100 & sleep 100", nullptr};
  EQUAL(TLIBCTimedExecWithEnv("/bin/sh", slow, nullptr, 1), -1);
  EQUAL(TLIBCErrGet(), kErrTimeout);
  // Killed processes may take a moment to vanish, so this looks up to 100 times, 10 ms apart.
  for (int i = 0; i < 100 && TLIBCBlProcessIsAlive("sleep"); i++) usleep(10000);
  EQUAL(TLIBCBlProcessIsAlive("sleep"), 0);
}

TEST("a timed run adds to the environment") {
  setenv("KEPT", "old", 1);
  setenv("CHANGED", "old", 1);
  // One variable is inherited, one replaced and one new, which makes old-new-1. A mismatch ends
  // with 1, and 254 has to come back as it is.
  const char *const check[] = {"-c", "[ \"$KEPT-$CHANGED-$ADDED\" = old-new-1 ] && exit 254", nullptr};
  const char *const added[] = {"CHANGED=new", "ADDED=1", nullptr};
  EQUAL(TLIBCTimedExecWithEnv("/bin/sh", check, added, 5), 254);
  EQUAL(TLIBCErrGet(), 0);
}

TEST("the caller's SIGCHLD settings neither cost an exit status nor change") {
  // Static, since a signal handler can't be a lambda with captures.
  static int handled;
  // Three ways to be rid of children: with SIG_IGN and SA_NOCLDWAIT the kernel discards their
  // status, and the handler reaps whatever child it finds, perhaps one that the library wants to
  // wait for.
  struct sigaction ignore {
  }, discard{}, reap{};
  ignore.sa_handler = SIG_IGN;
  discard.sa_flags = SA_NOCLDWAIT;
  reap.sa_handler = [](int) {
    while (waitpid(-1, nullptr, WNOHANG) > 0) handled++;
  };
  for (const struct sigaction *setting : {&ignore, &discard, &reap}) {
    if (IsEmulated() && setting == &discard) continue;  // the emulator doesn't pass that on
    sigaction(SIGCHLD, setting, nullptr);
    const pid_t own = fork();  // a child of the caller's, which ends while the programs run
    if (own == 0) _exit(0);
    FILE *first = TLIBCPopen("/bin/sh", "-c", "exit 4", nullptr);
    FILE *second = TLIBCPopen("/bin/sh", "-c", "exit 5", nullptr);
    EQUAL(TLIBCExec("/bin/sh", "-c", "sleep 0.1; exit 3", nullptr), 3);
    EQUAL(WEXITSTATUS(TLIBCPclose(first)), 4);
    EQUAL(WEXITSTATUS(TLIBCPclose(second)), 5);

    EQUAL(waitpid(own, nullptr, WNOHANG), -1);  // reaped as the caller wants it
    struct sigaction now {};
    sigaction(SIGCHLD, nullptr, &now);
    // sa_flags is either 0 or SA_NOCLDWAIT in the three settings, so the masked value can be
    // compared with it directly.
    CHECK(now.sa_handler == setting->sa_handler && (now.sa_flags & SA_NOCLDWAIT) == setting->sa_flags);
    sigset_t mask;
    sigprocmask(SIG_BLOCK, nullptr, &mask);
    EQUAL(sigismember(&mask, SIGCHLD), 0);
  }
  // The third setting alone counts here. 0 would mean that its handler had reaped nothing and that
  // the round proved little.
  CHECK(handled > 0);
}

TEST("a program's end concerns no other thread of the caller's, however that waits for children") {
  signal(SIGCHLD, [](int) {
    // The handler may run between a failed call and the reading of errno, so it puts errno back.
    const int saved = errno;
    while (waitpid(-1, nullptr, WNOHANG) > 0) continue;
    errno = saved;
  });
  std::atomic<bool> ends{false};
  std::atomic<int> reaped{0};
  // wait() fails at once while there is no child that it can see, so the thread spins and is ready
  // to catch one that becomes visible for a moment.
  std::thread reaper([&] {
    while (!ends) reaped += wait(nullptr) > 0;
  });
  int lost = 0;
  for (int i = 0; i < 50; i++) {
    // Failures are just counted in the loop, so the other thread is stopped and joined before they
    // are judged.
    lost += TLIBCExec("/bin/sh", "-c", "exit 3", nullptr) != 3;
    FILE *output = TLIBCPopen("/bin/true", nullptr);
    lost += !output || TLIBCPclose(output) != 0;
  }
  ends = true;
  reaper.join();
  EQUAL(lost, 0);
  CHECK(reaped == 0 || IsEmulated());
}

TEST("what a program says comes to its end, and so does one that nobody reads, though another thread forks") {
  // A hang is the failure looked for: a child of the other thread that had inherited the pipes
  // would keep ReadAll from its end and yes from its SIGPIPE. The alarm ends the process then.
  alarm(30);
  const ForkingThread forker;
  for (int i = 0; i < 20; i++) {
    FILE *output = TLIBCPopen("/bin/echo", "text", nullptr), *endless = TLIBCPopen("/usr/bin/yes", nullptr);
    CHECK(output && endless);
    EQUAL(ReadAll(fileno(output)).value_or(""), "text\n");
    EQUAL(fgetc(endless), 'y');
    EQUAL(TLIBCPclose(output), 0);
    EQUAL(WTERMSIG(TLIBCPclose(endless)), SIGPIPE);
  }
}

KERNEL_TEST("who waits for a program that is stuck in the kernel gives up in time, and has no child more") {
  PrepareDisks();
  Shell("mkfs.ext4 -q /dev/sda 32M && mkdir /tmp/stuck && mount /dev/sda /tmp/stuck");
  Shell("fsfreeze -f /tmp/stuck");  // a process that writes there now can't even be killed, as on a dead disk
  const time_t begin = time(nullptr);
  const pid_t caller = fork();  // the case itself may be the process that reaps orphans
  if (caller == 0) {
    const char *const touch[] = {"/tmp/stuck/file", nullptr};
    const bool gaveUp =
        TLIBCTimedExecWithEnv("/usr/bin/touch", touch, nullptr, 1) == -1 && TLIBCErrGet() == TLIBC_ERR_TIMEOUT;
    // __WALL finds children of every kind, also those that send no SIGCHLD. WNOHANG would give 0
    // for a child that is still stuck, so -1 means that the caller has none, though touch lives
    // on.
    _exit(gaveUp && waitpid(-1, nullptr, __WALL | WNOHANG) == -1 ? 0 : 1);
  }
  int status = -1;
  waitpid(caller, &status, 0);
  const time_t taken = time(nullptr) - begin;
  // Looked up before the thaw, which lets touch end. The checks follow the unmount, so a failed
  // one leaves no frozen disk.
  const int stuck = TLIBCBlProcessIsAlive("touch");
  Shell("fsfreeze -u /tmp/stuck; umount -l /tmp/stuck");
  EQUAL(stuck, 1);
  EQUAL(status, 0);
  CHECK(taken < 60);
}

TEST("a large process starts a program as fast as a small one") {
  if (IsEmulated()) TestSkipped("the emulator copies a process to start a program");
  const auto fastest = [] {
    // The fastest of 20 runs counts, as a disturbance can only make a run slower. It begins with
    // one second in nanoseconds.
    int64_t best = 1000000000;
    for (int i = 0; i < 20; i++) {
      struct timespec from, to;
      clock_gettime(CLOCK_MONOTONIC, &from);
      EQUAL(TLIBCExec("/bin/true", nullptr), 0);
      clock_gettime(CLOCK_MONOTONIC, &to);
      // The nanoseconds may run backwards over a full second: from 1.9 s to 2.1 s gives 1000000000
      // + 100000000 - 900000000 = 200000000.
      best = std::min(best, (to.tv_sec - from.tv_sec) * 1000000000L + to.tv_nsec - from.tv_nsec);
    }
    return static_cast<long>(best / 1000);
  };
  const long small = fastest();
  // 2 GiB of small pages. Pages that were only read take no memory, but a fork copies their table all the same.
  constexpr size_t kSize = size_t{2} << 30;
  void *block = mmap(nullptr, kSize, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  CHECK(block != MAP_FAILED);
  // With pages of 4 KiB the block needs 524288 table entries. Huge pages of 2 MiB would need 1024
  // and hide what a copy costs.
  madvise(block, kSize, MADV_NOHUGEPAGE);
  *static_cast<char *>(block) = 1;
  // The write above matters as well: Linux leaves out the table copy at a fork for private
  // anonymous memory that was never written to.
  EQUAL(madvise(block, kSize, MADV_POPULATE_READ), 0);
  long large = fastest();
  // The loop ends with the first measurement below three times the small one, so a passing load
  // does not fail the case, but ten slow measurements in a row do.
  for (int more = 0; more < 9 && large >= small * 3; more++) large = std::min(large, fastest());  // the machine is busy
  printf("%ld us, from 2 GiB %ld us\n", small, large);
  CHECK(large < small * 3);
}

TEST("nobody has to wait for a child that was started so") {
  const pid_t caller = fork();  // the case itself may be the process that reaps orphans
  if (caller == 0) {
    // Ignored children leave no status, so a wait inside the call may come back with ECHILD.
    signal(SIGCHLD, SIG_IGN);
    const pid_t child = TLIBCProcForkChildNoWait();
    if (child == 0) {
      sigset_t mask;
      sigprocmask(SIG_BLOCK, nullptr, &mask);
      // The file is written only if SIGTERM is not blocked, so a signal mask left over from the
      // fork shows as a missing file and ends in exit code 2.
      if (sigismember(&mask, SIGTERM) == 0) TLIBCProcPidFileCreate("/tmp/child.pid");
      _exit(0);
    }
    if (child < 0 || waitpid(-1, nullptr, __WALL) != -1) _exit(1);
    // There is no child to wait for, so the pid file is the only sign of life. It is looked for up
    // to 500 times, 10 ms apart.
    for (int i = 0; i < 500 && TLIBCReadPidFile("/tmp/child.pid") != child; i++) usleep(10000);
    _exit(TLIBCReadPidFile("/tmp/child.pid") == child ? 0 : 2);
  }
  int status = -1;
  waitpid(caller, &status, 0);
  EQUAL(status, 0);
}

TEST("no other thread of the caller's sees a child for which nobody has to wait") {
  const pid_t caller = fork();
  if (caller == 0) {
    std::atomic<int> seen{0};
    // The thread has no end of its own and is detached, since _exit() ends it with the process.
    std::thread([&] {
      for (;;) seen += wait(nullptr) > 0;
    }).detach();
    for (int i = 0; i < 50; i++)
      if (TLIBCProcForkChildNoWait() == 0) _exit(0);
    _exit(seen == 0 || IsEmulated() ? 0 : 1);
  }
  int status = -1;
  waitpid(caller, &status, 0);
  EQUAL(status, 0);
}

TEST("who forks is never taken for the child, though the process between is killed") {
  static pid_t caller;
  caller = getpid();
  // The first handler runs in whichever process is about to fork. In the case itself the pids
  // match, while a process between that forks again has another pid and kills itself before the
  // grandchild exists.
  pthread_atfork(
      [] {
        if (caller && caller != getpid()) raise(SIGKILL);
      },
      nullptr, nullptr);
  const pid_t child = TLIBCProcForkChildNoWait();
  // The handler stays registered, and 0 makes it leave later forks alone.
  caller = 0;
  // If the death of the process between were read as 0, the caller would go on as if it were the
  // child.
  EQUAL(child, -1);
  EQUAL(errno, ECHILD);
}

TEST(
    "a forked child can write to the log, ask for the time and set its environment, whatever the caller's threads do") {
  // Else tzset() takes memory under its lock, and a fork under the address sanitizer is so slow that it always meets that.
  setenv("TZ", "UTC0", 1);
  std::atomic<bool> ends{false};
  std::thread other([&] {
    for (; !ends; usleep(300)) syslog(LOG_DEBUG, "work"), tzset(), setenv("WORK", "more", 1);
  });
  // SIGALRM comes every 5 ms, so that it also falls into forks. Without a handler the first one
  // would end the process.
  signal(SIGALRM, [](int) {});
  const itimerval often = {{0, 5000}, {0, 5000}};
  setitimer(ITIMER_REAL, &often, nullptr);
  for (int i = 0; i < 80; i++) {
    Pipe pipe;
    // The child of an odd round has to be reaped below, that of an even round is nobody's to wait
    // for.
    const pid_t child = i % 2 ? TLIBCProcFork() : TLIBCProcForkChildNoWait();
    if (child == 0) {
      syslog(LOG_DEBUG, "child");
      tzset();
      clearenv();
      _exit(!WriteAll(pipe.in.Get(), "done"));
    }
    CHECK(child > 0);
    // The parent's writing end has to go first, or ReadAll would never see the end of the pipe.
    pipe.in.Reset();
    const bool isDone = Deadline(30).WaitFor(pipe.out.Get()) && ReadAll(pipe.out.Get()) == "done";
    // A hanging child is killed before the wait, which would otherwise hang with it.
    if (!isDone) kill(child, SIGKILL);
    if (i % 2) TEMP_FAILURE_RETRY(waitpid(child, nullptr, 0));
    if (!isDone) TestFailed(__FILE__, __LINE__, "a child hangs or has ended");
  }
  ends = true;
  other.join();
}

TEST("a forked child can become a program, whose status its parent gets") {
  const pid_t child = TLIBCProcFork();
  if (child == 0) {
    TLIBCExecl("/bin/sh", 0xB3, "-c", "exit 42", nullptr);
    // Reached only when the exec has come back, and 0 then differs from the expected 42.
    _exit(0);
  }
  int status = -1;
  EQUAL(waitpid(child, &status, 0), child);
  EQUAL(WEXITSTATUS(status), 42);
}

TEST("who can't become a program because there is none stays as he was") {
  // Puts into one text what a failed exec might have disturbed: open files, close-on-exec flags,
  // three handlers, and whether SIGUSR2 is blocked and waiting. grep drops pipes and sockets,
  // whose targets have no leading slash.
  const auto state = [] {
    std::string text = Shell(Format("ls -l /proc/%d/fd | grep -o '[0-9]* -> /.*'", getpid()));
    // A closed number gives -1, an open one 0 or FD_CLOEXEC, so closing, opening and a changed
    // flag all show.
    for (int fd = 0; fd < 20; fd++) text += Format("%d ", fcntl(fd, F_GETFD));
    struct sigaction action;
    for (const int number : {SIGTERM, SIGCHLD, SIGHUP})
      text +=
          sigaction(number, nullptr, &action) == 0 ? Format("%p ", reinterpret_cast<void *>(action.sa_handler)) : "";
    sigset_t mask, waiting;
    sigprocmask(SIG_BLOCK, nullptr, &mask);
    sigpending(&waiting);
    return text + Format("%d %d", sigismember(&mask, SIGUSR2), sigismember(&waiting, SIGUSR2));
  };
  Put("/tmp/file", "");
  // One descriptor would be inherited by a program and one would not. The third keeps the real
  // output, at 3 or above so that it takes no standard number.
  const Fd inherited(open("/tmp/file", O_RDWR)), own = Open("/tmp/file", O_RDWR),
                                                 output(fcntl(STDOUT_FILENO, F_DUPFD_CLOEXEC, 3));
  close(STDIN_FILENO);
  CHECK(dup3(own.Get(), STDOUT_FILENO, O_CLOEXEC) == STDOUT_FILENO);
  signal(SIGTERM, [](int) {});
  sigset_t blocked;
  sigemptyset(&blocked);
  sigaddset(&blocked, SIGUSR2);
  sigprocmask(SIG_BLOCK, &blocked, nullptr);
  Put("/tmp/script", "#!/no/interpreter\n");
  std::string before, after;
  int result = 0;
  for (const char *program : {"/tmp", "/tmp/script", "/no/program"}) {
    // Only the last path is absent, so the signal is raised in the third round alone and stays
    // pending, as it is blocked.
    if (access(program, F_OK) != 0) raise(SIGUSR2);  // waits until the caller wants it
    before += state();
    result += TLIBCExecl(program, TLIBC_EXEC_REPLACE, "x", nullptr);
    after += state();
  }
  dup2(output.Get(), STDOUT_FILENO);
  // Each of the three attempts has to give -1.
  EQUAL(result, -3);
  EQUAL(TLIBCErrGet(), TLIBC_ERR_EXEC);
  EQUAL(after, before);
}
