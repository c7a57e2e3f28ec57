#include <poll.h>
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
static int Receive(Pipe &pipe) {  // 0 when the child ended without sending
  pipe.in.Reset();
  int number = 0;
  return TEMP_FAILURE_RETRY(read(pipe.out.Get(), &number, sizeof number)) == sizeof number ? number : 0;
}

// What other threads of the caller have locked in the C library at the moment of a fork, as they write to the log or ask for
// the time, stays locked in the child. So that tries these locks first, and another one takes the place of one that hangs.
class Trial {
 public:
  Trial()
      : memory_(mmap(nullptr, sizeof(std::atomic_flag), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0)) {}
  Trial(const Trial &) = delete;
  ~Trial() {
    if (*this) munmap(memory_, sizeof(std::atomic_flag));
  }
  explicit operator bool() const { return memory_ != MAP_FAILED; }

  void Pass(const Pipe &answer) const {  // in the child
    tzset();
    setlogmask(0);
    if (!IsFirst()) _exit(0);
    Send(answer, getpid());
  }
  bool EndIfItHangs(pid_t child, Pipe &answer, int patience) const {
    answer.in.Reset();
    pollfd begins = {.fd = answer.out.Get(), .events = POLLIN, .revents = 0};
    return poll(&begins, 1, patience) == 0 && IsFirst() && kill(child, SIGKILL) == 0;
  }

 private:
  // A child that is only slow either works or is given up, never both.
  bool IsFirst() const { return !static_cast<std::atomic_flag *>(memory_)->test_and_set(); }

  void *memory_;
};

// Calls fork(patience), in milliseconds, until its child doesn't hang: it gives the child's number, 0 in the child, or -errno.
template <class Fork>
static pid_t ForkUntilItWorks(const Fork &fork) {
  constexpr int kLongest = 20000;  // a busy machine may be as slow to begin
  pid_t child = -EAGAIN;
  for (int patience = 20; child == -EAGAIN && patience < kLongest; patience += patience / 2) child = fork(patience);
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
    const Trial trial;
    Pipe answer;
    const pid_t child = trial && answer ? fork() : -1;
    if (child < 0) return -errno;
    if (child == 0) trial.Pass(answer);
    if (child == 0 || !trial.EndIfItHangs(child, answer, patience)) return child;
    TEMP_FAILURE_RETRY(waitpid(child, nullptr, 0));
    return -EAGAIN;
  });
}

pid_t TLIBCProcForkChildNoWait() {
  return ForkUntilItWorks([hasThreads = !__libc_single_threaded](int patience) -> pid_t {
    const Trial trial;
    Pipe answer;
    sigset_t all, mask;
    sigfillset(&all);
    sigprocmask(SIG_SETMASK, &all, &mask);  // a handler would run in the process between, and on this one's memory
    // The process between ends at once: so the child is an orphan, for which the caller needn't wait. Of a large caller
    // only one copy is made.
    const pid_t between = trial && answer ? vfork() : -1;  // NOLINT(clang-analyzer-security.insecureAPI.vfork, *.Vfork)
    if (between == 0) {
      const pid_t child = fork();  // NOLINT(clang-analyzer-unix.Vfork): it copies all, and leaves it as it was
      if (child == 0) {
        if (hasThreads) trial.Pass(answer);
        sigprocmask(SIG_SETMASK, &mask, nullptr);
        return 0;
      }
      Send(answer, child < 0 ? -errno : child);
      _exit(0);
    }
    const int child = between < 0 ? -errno : Receive(answer);
    if (between > 0) TEMP_FAILURE_RETRY(waitpid(between, nullptr, 0));
    const bool hangs = hasThreads && child > 0 && trial.EndIfItHangs(child, answer, patience);
    sigprocmask(SIG_SETMASK, &mask, nullptr);
    return hangs ? -EAGAIN : child;
  });
}
