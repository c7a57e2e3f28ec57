// Programs that are run to their end, by a caller that may have other threads, and handlers that wait for any child.
//
//   ProgramRun run;
//   if (!run.Start({.path = path, .arguments = arguments})) return FAIL(kErrCommand, "Failed to start %s, errno=%m", path);
//   const std::optional<int> status = run.Wait(Deadline(60));
//
// The exit status doesn't come from a child that the caller could reap: a process between waits for the program, and writes the
// status into a pipe. It runs in the caller's memory, as a large caller takes long to copy, and ends without SIGCHLD: only wait
// calls with __WALL or __WCLONE see it.
#pragma once

#include <sched.h>
#include <signal.h>
#include <sys/syscall.h>
#include <sys/wait.h>

#include "base/deadline.h"
#include "base/pipe.h"

struct Program {
  const char *path;
  std::vector<const char *> arguments;  // from the path to the closing NULL
  char *const *environment = environ;
  // Descriptors above 2. Without one there is nothing to read, and what is said is thrown away.
  int input = -1, output = -1, errors = -1;
  bool ownGroup = false;  // one that is given up ends, with all that it has started
};

// For what runs in the memory of a process that goes on: system calls only, and no notes of a sanitizer about the stack.
#define IN_CALLERS_MEMORY __attribute__((no_sanitize("address")))

IN_CALLERS_MEMORY inline void GiveFiles(const Program &program) {
  const int opened = open("/dev/null", O_RDWR);
  const int null = fcntl(opened, F_DUPFD, STDERR_FILENO + 1);    // the caller may have closed 0 to 2
  dup2(program.input < 0 ? null : program.input, STDIN_FILENO);  // what the caller reads is not the program's
  dup2(program.output < 0 ? null : program.output, STDOUT_FILENO);
  dup2(program.errors < 0 ? null : program.errors, STDERR_FILENO);
  close(null);
  if (opened > STDERR_FILENO) close(opened);
}

// Becomes the program, with standard signals. Returns when that fails.
IN_CALLERS_MEMORY inline void Execute(const Program &program) {
  for (int number = 1; number < NSIG; number++) {
    const struct sigaction standard {};
    struct sigaction action {};
    sigaction(number, nullptr, &action);
    // What nohup and shells set to be ignored stays so: SIGHUP, SIGINT, SIGQUIT. And SIGUSR1, by which the event daemon
    // speaks to processes that work on volumes: their tools would end from it.
    const bool keep = action.sa_handler == SIG_IGN && (number <= SIGQUIT || number == SIGUSR1);
    if (action.sa_handler != SIG_DFL && !keep) sigaction(number, &standard, nullptr);
  }
  sigset_t none;
  sigemptyset(&none);
  sigprocmask(SIG_SETMASK, &none, nullptr);
  execve(program.path, const_cast<char *const *>(program.arguments.data()), program.environment);
}

class ProgramRun {
 public:
  ProgramRun() = default;
  ~ProgramRun() { GiveUp(); }
  ProgramRun(const ProgramRun &) = delete;
  ProgramRun &operator=(const ProgramRun &) = delete;

  // Returns when the program runs; false and errno when it can't.
  bool Start(const Program &program) {
    Pipe beginning, status;
    if (!beginning || !status) return false;
    stack_ = std::make_unique_for_overwrite<char[]>(2 * kStackSize);
    Task task{&program, beginning.in.Get(), status.in.Get(), stack_.get() + kStackSize};
    char *stack = stack_.get() + 2 * kStackSize;
    sigset_t all, mask;
    sigfillset(&all);
    sigprocmask(SIG_SETMASK, &all, &mask);  // a handler would run in the new processes, and on this one's memory
    watcher_ = clone(Watch, stack, task.memory, &task);
    if (watcher_ < 0 && errno == EINVAL) {  // an emulator, which copies every process
      task.memory = 0;
      watcher_ = clone(Watch, stack, SIGCHLD, &task);
    }
    int error = watcher_ < 0 ? errno : 0;
    beginning.in.Reset();
    status.in.Reset();
    if (!error && !Receive(beginning.out, error)) error = ECHILD;
    sigprocmask(SIG_SETMASK, &mask, nullptr);
    status_ = std::move(status.out);
    hasGroup_ = program.ownGroup;
    if (error && watcher_ > 0) Reap();
    errno = error;
    return error == 0;
  }

  // Waits until there is something to read of what the program says, or all is read; false when the time is over. Others may
  // keep the pipe, such as a service that the program has left: when that has ended, they have a second.
  bool WaitForOutput(int output, const Deadline &end) const {
    pollfd wanted[] = {{output, POLLIN, 0}, {status_.Get(), POLLIN, 0}};
    return end.WaitFor(wanted) && (wanted[0].revents || Deadline(1).WaitFor(output));
  }

  // The wait status of the program; nothing when it hasn't ended in time, with ETIMEDOUT, or when it was lost.
  std::optional<int> Wait(const Deadline &end = Deadline::Never()) {
    if (!end.IsNever() && !end.WaitFor(status_.Get())) return errno = ETIMEDOUT, std::nullopt;
    Reap();
    int status;
    if (!Deadline(0).WaitFor(status_.Get()) || !Receive(status_, status)) return errno = ECHILD, std::nullopt;
    return status;
  }

  // Waits no longer: the program is no child of this process. One that has a group of its own is killed with all of it,
  // but that may take long where it is stuck in the kernel.
  void GiveUp() {
    if (watcher_ <= 0 || owner_ != getpid()) return;  // a forked child's copy
    const int saved = errno;
    const pid_t ended = hasGroup_ ? -watcher_ : watcher_;
    kill(ended, SIGKILL);
    Reap();
    for (Deadline end(1); hasGroup_ && kill(ended, 0) == 0 && end.Sleep();) continue;
    errno = saved;
  }

 private:
  static constexpr size_t kStackSize = 32 * 1024;

  struct Task {
    const Program *program;
    int beginning, status;  // pipes: why it can't begin, or 0; and how it has ended
    char *stack;
    int memory = CLONE_VM;
  };

  static bool Receive(const Fd &pipe, int &number) {
    return TEMP_FAILURE_RETRY(read(pipe.Get(), &number, sizeof number)) == sizeof number;
  }

  IN_CALLERS_MEMORY static int Begin(void *argument) {
    const auto &task = *static_cast<const Task *>(argument);
    Execute(*task.program);
    const int error = errno;
    return write(task.beginning, &error, sizeof error) == sizeof error ? 127 : 126;
  }

  // Closes all that the caller has open but these two, and 0 to 2.
  IN_CALLERS_MEMORY static void CloseOthers(int one, int other) {
    const unsigned low = static_cast<unsigned>(std::min(one, other)),
                   high = static_cast<unsigned>(std::max(one, other));
    if (close_range(high + 1, ~0U, 0) == 0) {
      if (low > 3) close_range(3, low - 1, 0);
      if (high > low + 1) close_range(low + 1, high - 1, 0);
      return;
    }
    for (int fd = 3, end = static_cast<int>(sysconf(_SC_OPEN_MAX)); fd < end; fd++)  // a kernel before 5.9
      if (fd != one && fd != other) close(fd);
  }

  // The process between. It keeps nothing of the caller's open, such as a lock that the caller gives back by closing
  // it.
  IN_CALLERS_MEMORY static int Watch(void *argument) {
    Task task = *static_cast<const Task *>(argument);
    const int beginning = task.beginning, status = task.status;
    GiveFiles(*task.program);
    CloseOthers(beginning, status);
    const struct sigaction standard {};
    sigaction(SIGCHLD, &standard, nullptr);  // a process that ignores it gets no status
    if (task.program->ownGroup) setpgid(0, 0);
    // It ends with the caller, whose name and memory it has: the kernel kills it once nobody reads the status pipe.
    fcntl(status, F_SETOWN, getpid());
    fcntl(status, F_SETSIG, SIGKILL);
    fcntl(status, F_SETFL, O_ASYNC);

    // This pipe ends when the program has begun. The caller can't wait for the end of its own: other threads may fork,
    // and pass it on.
    int begun[2] = {-1, -1}, error = 0, program = -1;
    if (pipe2(begun, O_CLOEXEC) == 0) {
      task.beginning = begun[1];
      program = clone(Begin, task.stack, task.memory | SIGCHLD, &task);
    }
    if (program < 0) error = errno;
    close(begun[1]);
    if (!error && read(begun[0], &error, sizeof error) < 0) error = errno;
    for (const int fd : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO, begun[0]}) close(fd);

    // With this the caller goes on. From here on the caller's thread uses its state, such as errno: only plain system
    // calls here.
    syscall(SYS_write, beginning, &error, sizeof error);
    syscall(SYS_close, beginning);
    int ended = 0;
    if (syscall(SYS_wait4, program, &ended, 0, nullptr) == program) syscall(SYS_write, status, &ended, sizeof ended);
    return 0;
  }

  void Reap() {
    TEMP_FAILURE_RETRY(waitpid(watcher_, nullptr, __WALL));
    watcher_ = 0;
    stack_.reset();
  }

  std::unique_ptr<char[]> stack_;  // for two processes
  Fd status_;
  pid_t watcher_ = 0, owner_ = getpid();
  bool hasGroup_ = false;
};
