#include <poll.h>
#include <setjmp.h>
#include <sys/mman.h>
#include <sys/single_threaded.h>
#include <syslog.h>

#include <atomic>
#include <list>

#include "base/program.h"
#include "core_internal.h"

namespace {

// The wait status, or -1.
int Finish(ProgramRun &run) {
  const auto status = run.Wait();
  return status ? *status : RECORD(TLIBC_ERR_FAILURE);
}

int ExitStatus(int status) { return WIFEXITED(status) ? WEXITSTATUS(status) : RECORD(TLIBC_ERR_FAILURE); }

int Run(const Program &program) {
  ProgramRun run;
  return run.Start(program) ? ExitStatus(Finish(run)) : RECORD(TLIBC_ERR_EXEC);
}

// Some callers begin the vector with the path, others with the first argument.
std::vector<const char *> Arguments(const char *path, const char *const argv[]) {
  std::vector<const char *> arguments;
  if (!*argv || strcmp(*argv, path) != 0) arguments.push_back(path);
  while (*argv) arguments.push_back(*argv++);
  arguments.push_back(nullptr);
  return arguments;
}

std::vector<const char *> Arguments(const char *path, va_list list) {
  std::vector<const char *> arguments = {path};
  while (arguments.back()) arguments.push_back(va_arg(list, const char *));
  return arguments;
}

// The caller's environment with other or more variables.
std::vector<const char *> Environment(const char *const added[]) {
  std::vector<const char *> variables;
  while (added && *added) variables.push_back(*added++);
  const auto isAdded = [end = variables.size(), &variables](std::string_view variable) {
    const std::string_view name = variable.substr(0, variable.find('=') + 1);
    return std::any_of(variables.begin(), variables.begin() + end,
                       [&](std::string_view other) { return other.starts_with(name); });
  };
  for (char **own = environ; own && *own; own++)
    if (!isAdded(*own)) variables.push_back(*own);
  variables.push_back(nullptr);
  return variables;
}

struct Output {
  FILE *file = nullptr;
  ProgramRun run;
};
std::list<Output> outputs;  // between TLIBCPopen and TLIBCPclose

FILE *OpenOutput(Program program) {
  Pipe pipe;
  File file(pipe ? fdopen(pipe.out.Get(), "r") : nullptr);
  if (!file) return RECORD(TLIBC_ERR_EXEC);
  pipe.out.Release();
  program.output = pipe.in.Get();
  Output &output = outputs.emplace_back();
  if (output.run.Start(program)) return output.file = file.release();
  RECORD(TLIBC_ERR_EXEC);
  outputs.pop_back();
  return nullptr;
}

// What the caller has that a program in his place doesn't get. He has it again when none takes that place.
class CallersOwn {
 public:
  CallersOwn() {
    sigprocmask(SIG_BLOCK, nullptr, &mask_);
    for (int number = 1; number < NSIG; number++) sigaction(number, nullptr, &actions_[number]);
    for (int fd = 0; fd <= STDERR_FILENO; fd++) {
      flags_[fd] = fcntl(fd, F_GETFD);
      standard_[fd].Reset(fcntl(fd, F_DUPFD_CLOEXEC, STDERR_FILENO + 1));
    }
    const Dir open(opendir("/proc/self/fd"));
    while (const dirent *entry = open ? readdir(open.get()) : nullptr) {
      const int fd = atoi(entry->d_name), flags = fcntl(fd, F_GETFD);
      if (fd > STDERR_FILENO && flags == 0) inherited_.push_back(fd);
    }
  }
  ~CallersOwn() {
    const int saved = errno;
    for (int fd = 0; fd <= STDERR_FILENO; fd++) {
      if (standard_[fd]) dup3(standard_[fd].Get(), fd, flags_[fd] & FD_CLOEXEC ? O_CLOEXEC : 0);
      if (flags_[fd] < 0) close(fd);
    }
    for (const int fd : inherited_) fcntl(fd, F_SETFD, 0);
    for (int number = 1; number < NSIG; number++) sigaction(number, &actions_[number], nullptr);
    sigprocmask(SIG_SETMASK, &mask_, nullptr);
    errno = saved;
  }
  CallersOwn(const CallersOwn &) = delete;
  CallersOwn &operator=(const CallersOwn &) = delete;

 private:
  Fd standard_[STDERR_FILENO + 1];
  int flags_[STDERR_FILENO + 1];  // negative: it was closed
  std::vector<int> inherited_;
  struct sigaction actions_[NSIG] = {};
  sigset_t mask_;
};

}  // namespace

int TLIBCExec(const char *path, ...) {
  if (!path || !*path) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  va_list list;
  va_start(list, path);
  const Program program{path, Arguments(path, list)};
  va_end(list);
  return Run(program);
}

int TLIBCExecv(const char *path, const char *const argv[], int) {
  if (!path || !*path || !argv) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  return Run({path, Arguments(path, argv)});
}

int TLIBCExecl(const char *path, int flags, ...) {
  if (!path || !*path || (flags != TLIBC_EXEC_WAIT && flags != TLIBC_EXEC_REPLACE))
    return RECORD(TLIBC_ERR_BAD_PARAMETER);
  va_list list;
  va_start(list, flags);
  const Program program{path, Arguments(path, list)};
  va_end(list);
  if (flags == TLIBC_EXEC_WAIT) return Run(program);
  // A signal that the caller has blocked, or that comes just now, would end him as it ends a program.
  if (eaccess(path, X_OK) != 0) return RECORD(TLIBC_ERR_EXEC);
  const CallersOwn own;
  GiveFiles(program);
  if (close_range(3, ~0U, CLOSE_RANGE_CLOEXEC) != 0)  // a kernel before 5.11
    for (int fd = 3, end = static_cast<int>(sysconf(_SC_OPEN_MAX)); fd < end; fd++) fcntl(fd, F_SETFD, FD_CLOEXEC);
  Execute(program);
  return RECORD(TLIBC_ERR_EXEC);
}

int TLIBCTimedExecWithEnv(const char *path, const char *const argv[], const char *const environment[], int seconds) {
  if (!path || !*path || !argv || seconds < 1) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  const std::vector<const char *> variables = Environment(environment);
  ProgramRun run;
  if (!run.Start({.path = path,
                  .arguments = Arguments(path, argv),
                  .environment = const_cast<char *const *>(variables.data()),
                  .ownGroup = true}))
    return RECORD(TLIBC_ERR_EXEC);
  if (const auto status = run.Wait(Deadline(seconds))) return ExitStatus(*status);
  return RECORD(errno == ETIMEDOUT ? TLIBC_ERR_TIMEOUT : TLIBC_ERR_FAILURE);
}

FILE *TLIBCPopen(const char *path, ...) {
  if (!path || !*path) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  va_list list;
  va_start(list, path);
  const Program program{path, Arguments(path, list)};
  va_end(list);
  return OpenOutput(program);
}

FILE *TLIBCPopenv(const char *path, const char *const argv[], const char *mode) {
  if (!path || !*path || !argv || !mode || *mode != 'r') return RECORD(TLIBC_ERR_BAD_PARAMETER);
  return OpenOutput({path, Arguments(path, argv)});
}

int TLIBCPclose(FILE *file) {
  const auto output = std::find_if(outputs.begin(), outputs.end(), [&](const Output &o) { return o.file == file; });
  if (output == outputs.end()) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  fclose(file);  // first: a program that still writes ends
  const int status = Finish(output->run);
  outputs.erase(output);
  return status;
}

// Carries one number from a child to its parent.
static void Send(const Pipe &pipe, int number) {
  WriteAll(pipe.in.Get(), {reinterpret_cast<const char *>(&number), sizeof number});
}
static int Receive(Pipe &pipe) {
  pipe.in.Reset();
  int number;
  return TEMP_FAILURE_RETRY(read(pipe.out.Get(), &number, sizeof number)) == sizeof number ? number : -ECHILD;
}

// What other threads of the caller have locked in the C library at the moment of a fork, as they write to the log or ask for
// the time, stays locked in the child. So that tries these locks first, and another one takes the place of one that hangs.
class Trial {
 public:
  static constexpr int kLongest = 20000;  // milliseconds: a busy machine may be as slow

  explicit Trial(bool hasThreads) {
    if (!hasThreads) return;
    memory_ = mmap(nullptr, sizeof(std::atomic_flag), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    TakeLocks();  // they are free for a moment then, however often the others take them
  }
  Trial(const Trial &) = delete;
  ~Trial() {
    if (memory_ && *this) munmap(memory_, sizeof(std::atomic_flag));
  }
  explicit operator bool() const { return memory_ != MAP_FAILED; }

  void Pass(const Pipe &answer) const {  // in the child
    if (!memory_) return;
    Send(answer, getpid());
    TakeLocks();
    if (!IsFirst()) _exit(0);
    Send(answer, getpid());
  }
  bool EndIfItHangs(pid_t child, Pipe &answer, int patience) const {
    if (!memory_) return false;
    answer.in.Reset();
    // Until it begins may take long where its parent has many threads.
    if (!IsSilent(answer, kLongest)) Receive(answer);
    return IsSilent(answer, patience) && IsFirst() && kill(child, SIGKILL) == 0;
  }

 private:
  static void TakeLocks() {
    unsetenv("-");  // which nobody has set
    tzset();
    setlogmask(0);
  }
  static bool IsSilent(const Pipe &answer, int milliseconds) {
    pollfd next = {.fd = answer.out.Get(), .events = POLLIN, .revents = 0};
    const timespec end = {.tv_sec = milliseconds / 1000, .tv_nsec = milliseconds % 1000 * 1'000'000L};
    sigset_t all;
    sigfillset(&all);  // a caller's timer would end the wait before its time
    return ppoll(&next, 1, &end, &all) == 0;
  }
  // A child that is only slow either works or is given up, never both.
  bool IsFirst() const { return !static_cast<std::atomic_flag *>(memory_)->test_and_set(); }

  void *memory_ = nullptr;
};

// Calls fork(patience), in milliseconds, until its child doesn't hang: it gives the child's number, 0 in the child, or -errno.
template <class Fork>
static pid_t ForkUntilItWorks(const Fork &fork) {
  pid_t child = -EAGAIN;
  for (int patience = 20; child == -EAGAIN && patience < Trial::kLongest; patience += patience / 2)
    child = fork(patience);
  if (child >= 0) return child;
  errno = -child;
  return RECORD(TLIBC_ERR_EXEC);
}

pid_t TLIBCProcFork() {
  if (__libc_single_threaded) {
    const pid_t child = fork();
    return child < 0 ? RECORD(TLIBC_ERR_EXEC) : child;
  }
  return ForkUntilItWorks([](int patience) -> pid_t {
    const Trial trial(true);
    Pipe answer;
    const pid_t child = trial && answer ? fork() : -1;
    if (child < 0) return -errno;
    if (child == 0) trial.Pass(answer);
    if (child == 0 || !trial.EndIfItHangs(child, answer, patience)) return child;
    TEMP_FAILURE_RETRY(waitpid(child, nullptr, 0));
    return -EAGAIN;
  });
}

// The process between a caller and a child for which nobody has to wait. It runs in the caller's memory, as of a large caller
// only one copy is to be made, and ends without SIGCHLD: other threads of the caller that wait for any child don't see it.
struct Between {
  const Pipe &answer;
  jmp_buf caller;
};

IN_CALLERS_MEMORY static int ForkOrphan(void *argument) {
  auto &between = *static_cast<Between *>(argument);
  const pid_t child = fork();
  if (child == 0) longjmp(between.caller, 1);  // it has a copy of the caller's stack, too
  Send(between.answer, child < 0 ? -errno : child);
  return 0;
}

// Its stack lies below the caller's, as longjmp() demands.
[[gnu::noinline]] IN_CALLERS_MEMORY static pid_t StartBetween(Between &between) {
  alignas(16) char stack[32 * 1024];
  const pid_t pid = clone(ForkOrphan, stack + sizeof stack, CLONE_VM | CLONE_VFORK, &between);
  if (pid >= 0 || errno != EINVAL) return pid;
  return clone(ForkOrphan, stack + sizeof stack, CLONE_VM | CLONE_VFORK | SIGCHLD, &between);  // an emulator
}

pid_t TLIBCProcForkChildNoWait() {
  return ForkUntilItWorks([hasThreads = !__libc_single_threaded](int patience) -> pid_t {
    const Trial trial(hasThreads);
    Pipe answer;
    Between between{.answer = answer};
    sigset_t all, mask;
    sigfillset(&all);
    sigprocmask(SIG_SETMASK, &all, &mask);  // a handler would run in the process between, and on this one's memory
    if (setjmp(between.caller) != 0) {
      trial.Pass(answer);
      sigprocmask(SIG_SETMASK, &mask, nullptr);
      return 0;
    }
    const pid_t pid = trial && answer ? StartBetween(between) : -1;
    const int child = pid < 0 ? -errno : Receive(answer);
    if (pid > 0) TEMP_FAILURE_RETRY(waitpid(pid, nullptr, __WALL));
    const bool hangs = child > 0 && trial.EndIfItHangs(child, answer, patience);
    sigprocmask(SIG_SETMASK, &mask, nullptr);
    return hangs ? -EAGAIN : child;
  });
}
