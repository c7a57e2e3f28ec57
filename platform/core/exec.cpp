#include <pthread.h>
#include <signal.h>
#include <sys/wait.h>

#include "base/deadline.h"
#include "core_internal.h"

namespace {

// Carries one number from a child to its parent, or a program's output.
struct Pipe {
  Fd out, in;

  Pipe() {
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) return;
    out = Above2(ends[0]);
    in = Above2(ends[1]);
  }
  void Send(int number) { WriteAll(in.Get(), {reinterpret_cast<const char *>(&number), sizeof number}); }
  int Receive() {  // 0 when the child ended or became a program without sending
    in.Reset();
    int number = 0;
    return TEMP_FAILURE_RETRY(read(out.Get(), &number, sizeof number)) == sizeof number ? number : 0;
  }

 private:
  // A caller may have closed 0 to 2, and the program gets new ones there.
  static Fd Above2(int fd) {
    Fd owner(fd);
    return fd > 2 ? std::move(owner) : Fd(fcntl(fd, F_DUPFD_CLOEXEC, 3));
  }
};

// A caller that ignores SIGCHLD, or reaps every child in its handler, would lose the exit status of ours. So the signal
// is held from the start of the first program until the last one has ended, and then the caller's settings are back.
struct {
  int programs = 0;
  bool wasBlocked = false;
  struct sigaction action {};
} held;

sigset_t ChildSignal() {
  sigset_t set;
  sigemptyset(&set);
  sigaddset(&set, SIGCHLD);
  return set;
}

bool KernelReaps() { return held.action.sa_handler == SIG_IGN || held.action.sa_flags & SA_NOCLDWAIT; }

void ReleaseChildSignal() {
  if (--held.programs > 0) return;
  if (KernelReaps()) {
    sigaction(SIGCHLD, &held.action, nullptr);
    while (waitpid(-1, nullptr, WNOHANG) > 0) continue;  // those that the kernel would have reaped meanwhile
  }
  const sigset_t child = ChildSignal();
  if (!held.wasBlocked) sigprocmask(SIG_UNBLOCK, &child, nullptr);
}

void ReleaseInForkedChild() {
  if (held.programs == 0) return;
  held.programs = 1;
  ReleaseChildSignal();
}

void HoldChildSignal() {
  [[maybe_unused]] static const int atFork = pthread_atfork(nullptr, nullptr, ReleaseInForkedChild);
  if (held.programs++ > 0) return;
  const sigset_t child = ChildSignal();
  sigset_t mask;
  sigprocmask(SIG_BLOCK, &child, &mask);
  held.wasBlocked = sigismember(&mask, SIGCHLD);
  sigaction(SIGCHLD, nullptr, &held.action);
  const struct sigaction standard {};
  if (KernelReaps()) sigaction(SIGCHLD, &standard, nullptr);
}

struct Program {
  const char *path;
  std::vector<const char *> arguments;  // from the path to the closing NULL
  char *const *environment = environ;
  int output = -1;  // a descriptor; without one the output is thrown away
  bool ownGroup = false;
};

// Turns this process into the program, with standard signals and no descriptor but 0 to 2. Returns when that fails.
// It runs in the caller's memory, between vfork and exec: system calls only.
void Become(const Program &program) {
  for (int number = 1; number < NSIG; number++) {
    const struct sigaction standard {};
    struct sigaction action {};
    sigaction(number, nullptr, &action);
    // What nohup and shells set to be ignored stays so: SIGHUP, SIGINT, SIGQUIT.
    const bool keep = action.sa_handler == SIG_IGN && number <= SIGQUIT;
    if (action.sa_handler != SIG_DFL && !keep) sigaction(number, &standard, nullptr);
  }
  if (program.ownGroup) setpgid(0, 0);
  const int null = open("/dev/null", O_RDWR);
  dup2(null, STDIN_FILENO);  // what the caller reads is not the program's
  dup2(null, STDERR_FILENO);
  dup2(program.output < 0 ? null : program.output, STDOUT_FILENO);
  if (close_range(3, ~0U, CLOSE_RANGE_CLOEXEC) != 0)  // a kernel before 5.11
    for (int fd = 3, end = static_cast<int>(sysconf(_SC_OPEN_MAX)); fd < end; fd++) fcntl(fd, F_SETFD, FD_CLOEXEC);
  sigset_t none;
  sigemptyset(&none);
  sigprocmask(SIG_SETMASK, &none, nullptr);
  execve(program.path, const_cast<char *const *>(program.arguments.data()), program.environment);
}

// Starts the program without copying this process, however large it is. SIGCHLD is held until Finish. Returns the
// process id, or -1 with errno.
pid_t Start(const Program &program) {
  Pipe failure;  // tells a program that can't be started from one that exits with 127
  if (!failure.in) return RECORD(TLIBC_ERR_EXEC);
  HoldChildSignal();
  sigset_t all, mask;
  sigfillset(&all);
  sigprocmask(SIG_SETMASK, &all, &mask);  // a handler would run in the child, and on this process's memory
  const pid_t pid = vfork();              // NOLINT(clang-analyzer-security.insecureAPI.vfork)
  if (pid == 0) {
    Become(program);  // NOLINT(clang-analyzer-unix.Vfork): what it does is allowed there
    failure.Send(errno);
    _exit(127);
  }
  const int error = pid < 0 ? errno : failure.Receive();
  sigprocmask(SIG_SETMASK, &mask, nullptr);
  if (error == 0) return pid;
  if (pid > 0) TEMP_FAILURE_RETRY(waitpid(pid, nullptr, 0));
  ReleaseChildSignal();
  errno = error;
  return RECORD(TLIBC_ERR_EXEC);
}

// The wait status, or -1.
int Finish(pid_t pid) {
  int status = -1;
  if (TEMP_FAILURE_RETRY(waitpid(pid, &status, 0)) < 0) status = RECORD(TLIBC_ERR_FAILURE);
  ReleaseChildSignal();
  return status;
}

int ExitStatus(int status) { return WIFEXITED(status) ? WEXITSTATUS(status) : RECORD(TLIBC_ERR_FAILURE); }

int Run(const Program &program) {
  const pid_t pid = Start(program);
  return pid < 0 ? -1 : ExitStatus(Finish(pid));
}

bool HasEnded(pid_t pid) {
  siginfo_t info{};
  return waitid(P_PID, static_cast<id_t>(pid), &info, WEXITED | WNOHANG | WNOWAIT) != 0 || info.si_pid != 0;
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
  FILE *file;
  pid_t pid;
};
std::vector<Output> outputs;  // between TLIBCPopen and TLIBCPclose

FILE *OpenOutput(Program program) {
  Pipe pipe;
  File file(pipe.out ? fdopen(pipe.out.Get(), "r") : nullptr);
  if (!file) return RECORD(TLIBC_ERR_EXEC);
  pipe.out.Release();
  program.output = pipe.in.Get();
  const pid_t pid = Start(program);
  if (pid < 0) return nullptr;
  outputs.push_back({file.get(), pid});
  return file.release();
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
  Become(program);
  return RECORD(TLIBC_ERR_EXEC);
}

int TLIBCTimedExecWithEnv(const char *path, const char *const argv[], const char *const environment[], int seconds) {
  if (!path || !*path || !argv || seconds < 1) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  const std::vector<const char *> variables = Environment(environment);
  const pid_t pid = Start({.path = path,
                           .arguments = Arguments(path, argv),
                           .environment = const_cast<char *const *>(variables.data()),
                           .ownGroup = true});
  if (pid < 0) return -1;
  for (Deadline end(seconds); !HasEnded(pid);) {
    if (end.Sleep()) continue;
    kill(-pid, SIGKILL);
    Finish(pid);
    return RECORD(TLIBC_ERR_TIMEOUT);
  }
  return ExitStatus(Finish(pid));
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
  const pid_t pid = output->pid;
  outputs.erase(output);
  fclose(file);  // first: a program that still writes ends
  return Finish(pid);
}

pid_t TLIBCProcFork() {
  const pid_t pid = fork();
  return pid < 0 ? RECORD(TLIBC_ERR_EXEC) : pid;
}

pid_t TLIBCProcForkChildNoWait() {
  Pipe answer;
  sigset_t all, mask;
  sigfillset(&all);
  sigprocmask(SIG_SETMASK, &all, &mask);  // a handler would run in the process between, and on this one's memory
  // That process is there to end: whose parent has ended is nobody's to wait for. Of a large caller only one copy is made.
  const pid_t between = answer.in ? vfork() : -1;  // NOLINT(clang-analyzer-security.insecureAPI.vfork, *.Vfork)
  if (between == 0) {
    const pid_t child = fork();  // NOLINT(clang-analyzer-unix.Vfork): it copies what is there, and leaves it as it was
    if (child == 0) {
      sigprocmask(SIG_SETMASK, &mask, nullptr);
      return 0;
    }
    answer.Send(child < 0 ? -errno : child);
    _exit(0);
  }
  const int child = between < 0 ? -errno : answer.Receive();
  if (between > 0) TEMP_FAILURE_RETRY(waitpid(between, nullptr, 0));
  sigprocmask(SIG_SETMASK, &mask, nullptr);
  if (child > 0) return child;
  errno = -child;
  return RECORD(TLIBC_ERR_EXEC);
}
