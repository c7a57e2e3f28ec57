#include "common/common.h"
#include "common/run_with_input.h"

#include <signal.h>
#include <spawn.h>
#include <sys/mman.h>
#include <sys/wait.h>

namespace {

// A caller that ignores SIGCHLD, or reaps every child in its handler, would lose the tool's exit status: the signal is held
// in this object's life.
class HeldChildSignal {
 public:
  HeldChildSignal() {
    sigset_t child;
    sigemptyset(&child);
    sigaddset(&child, SIGCHLD);
    sigprocmask(SIG_BLOCK, &child, &mask_);
    sigaction(SIGCHLD, nullptr, &action_);
    const struct sigaction standard {};
    if (KernelReaps()) sigaction(SIGCHLD, &standard, nullptr);
  }
  ~HeldChildSignal() {
    if (KernelReaps()) {
      sigaction(SIGCHLD, &action_, nullptr);
      while (waitpid(-1, nullptr, WNOHANG) > 0) continue;  // those that the kernel would have reaped meanwhile
    }
    sigprocmask(SIG_SETMASK, &mask_, nullptr);
  }
  HeldChildSignal(const HeldChildSignal &) = delete;
  HeldChildSignal &operator=(const HeldChildSignal &) = delete;

 private:
  bool KernelReaps() const { return action_.sa_handler == SIG_IGN || action_.sa_flags & SA_NOCLDWAIT; }

  sigset_t mask_;
  struct sigaction action_;
};

// The caller's environment with one more variable, "NAME=value", or none. What a tool says is read: it speaks no other
// language. gettext goes by LANGUAGE unless the locale is plain "C", which has no letters beyond ASCII.
std::vector<char *> EnvironmentWith(const std::string &variable) {
  std::vector<char *> variables;
  const std::string_view name = std::string_view(variable).substr(0, variable.find('=') + 1);
  const auto isReplaced = [name](std::string_view own) {
    return own.starts_with("LC_ALL=") || own.starts_with("LANGUAGE=") || (!name.empty() && own.starts_with(name));
  };
  for (char **own = environ; own && *own; own++)
    if (!isReplaced(*own)) variables.push_back(*own);
  static char language[] = "LC_ALL=C.UTF-8";
  variables.push_back(language);
  if (!variable.empty()) variables.push_back(const_cast<char *>(variable.c_str()));
  variables.push_back(nullptr);
  return variables;
}

// Starts a tool with these descriptors. 0, or why it can't be started.
int Start(const Arguments &command, const std::string &variable, int input, int output, int errors, pid_t *pid) {
  std::vector<char *> arguments;
  arguments.reserve(command.size() + 1);
  for (const std::string &argument : command) arguments.push_back(const_cast<char *>(argument.c_str()));
  arguments.push_back(nullptr);
  if (eaccess(arguments[0], X_OK) != 0) return errno;

  posix_spawn_file_actions_t files;
  posix_spawn_file_actions_init(&files);
  posix_spawn_file_actions_adddup2(&files, output, STDOUT_FILENO);
  posix_spawn_file_actions_adddup2(&files, errors, STDERR_FILENO);
  if (input < 0)
    posix_spawn_file_actions_addopen(&files, STDIN_FILENO, "/dev/null", O_RDONLY, 0);
  else
    posix_spawn_file_actions_adddup2(&files, input, STDIN_FILENO);
  posix_spawn_file_actions_addclosefrom_np(&files, STDERR_FILENO + 1);
  sigset_t none, standard;
  sigemptyset(&none);
  sigfillset(&standard);
  for (const int kept : {SIGHUP, SIGINT, SIGQUIT}) sigdelset(&standard, kept);  // what nohup and shells have ignored
  posix_spawnattr_t attributes;
  posix_spawnattr_init(&attributes);
  posix_spawnattr_setsigmask(&attributes, &none);
  posix_spawnattr_setsigdefault(&attributes, &standard);
  posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);
  const int error =
      posix_spawn(pid, arguments[0], &files, &attributes, arguments.data(), EnvironmentWith(variable).data());
  posix_spawnattr_destroy(&attributes);
  posix_spawn_file_actions_destroy(&files);
  return error;
}

// A descriptor above those that a tool gets: its caller may have closed 0 to 2.
Fd Above2(int fd) {
  Fd owner(fd);
  return fd < 0 || fd > STDERR_FILENO ? std::move(owner) : Fd(fcntl(fd, F_DUPFD_CLOEXEC, STDERR_FILENO + 1));
}

std::string LastLine(std::string_view text) {
  text = Trim(text);
  return std::string(text.substr(text.rfind('\n') + 1));
}

// What a tool writes as errors. A service that it leaves behind may keep the descriptor, but fills no memory with it.
class Errors {
 public:
  Errors() : file_(Above2(memfd_create("errors", MFD_CLOEXEC | MFD_ALLOW_SEALING))) {}
  int Get() const { return file_.Get(); }
  std::string Last() const {
    fcntl(file_.Get(), F_ADD_SEALS, F_SEAL_GROW);
    char end[1024];
    const off_t size = lseek(file_.Get(), 0, SEEK_END),
                start = std::max<off_t>(size - static_cast<off_t>(sizeof end), 0);
    const ssize_t count = pread(file_.Get(), end, sizeof end, start);
    return LastLine({end, static_cast<size_t>(std::max<ssize_t>(count, 0))});
  }

 private:
  Fd file_;
};

// The beginning of what a tool says, to its end when there is no limit.
std::optional<std::string> ReadOutput(int fd, size_t limit) {
  if (!limit) return ReadAll(fd);
  std::string text(limit, '\0');
  size_t size = 0;
  for (ssize_t count = 1; count != 0 && size < limit; size += static_cast<size_t>(count))
    if ((count = TEMP_FAILURE_RETRY(read(fd, text.data() + size, limit - size))) < 0) return std::nullopt;
  text.resize(size);
  return text;
}

enum class Wanted { kNothing, kOutput, kOutputAndErrors, kSilence };

ToolOutput RunTool(const Arguments &command, Wanted wanted, Place caller, int input = -1,
                   const std::string &variable = {}, size_t limit = 0) {
  const char *tool = command[0].c_str();
  int ends[2] = {-1, -1};
  const bool isDropped = wanted == Wanted::kNothing || wanted == Wanted::kSilence;
  if (!isDropped && pipe2(ends, O_CLOEXEC) != 0)
    return {FAIL_AT(caller, kErrCommand, "Failed to start %s, errno=%m", tool), {}};
  Fd reader = Above2(ends[0]);
  Fd writer = isDropped ? Above2(open("/dev/null", O_WRONLY | O_CLOEXEC)) : Above2(ends[1]);
  const Errors errors;
  const HeldChildSignal held;
  pid_t pid = 0;
  const bool isJoined = wanted == Wanted::kOutputAndErrors || wanted == Wanted::kSilence;
  errno = Start(command, variable, input, writer.Get(), isJoined ? writer.Get() : errors.Get(), &pid);
  if (errno != 0) return {FAIL_AT(caller, kErrCommand, "Failed to start %s, errno=%m", tool), {}};
  writer.Reset();
  const auto text = reader ? ReadOutput(reader.Get(), limit) : std::string();
  reader.Reset();  // a tool that has more to say ends here
  int status = 0;
  if (TEMP_FAILURE_RETRY(waitpid(pid, &status, 0)) < 0 || !text)
    return {FAIL_AT(caller, kErrCommand, "Failed to read what %s gives, errno=%m", tool), {}};
  if (status == 0) return {0, *text};
  const std::string last = isJoined ? LastLine(*text) : errors.Last();
  if (!WIFEXITED(status))
    return {FAIL_AT(caller, kErrCommand, "%s ended by signal %d: %s", tool, WTERMSIG(status), last.c_str()), *text};
  LogLine(LOG_ERR, caller.file, caller.line, "%s ended with %d: %s", tool, WEXITSTATUS(status), last.c_str());
  return {WEXITSTATUS(status), *text};
}

}  // namespace

std::string CommandLine(const Arguments &command) {
  std::string line;
  for (const std::string &argument : command) line.append(line.empty() ? "" : " ").append(argument);
  return line;
}

int Run(const Arguments &command, Place caller) { return RunTool(command, Wanted::kNothing, caller).status; }
ToolOutput RunForOutput(const Arguments &command, Place caller) { return RunTool(command, Wanted::kOutput, caller); }
ToolOutput RunForBeginning(size_t limit, const Arguments &command, Place caller) {
  return RunTool(command, Wanted::kOutput, caller, -1, {}, limit);
}
ToolOutput RunForOutputAndErrors(const Arguments &command, Place caller) {
  return RunTool(command, Wanted::kOutputAndErrors, caller);
}
static ToolOutput RunToldBy(std::string_view input, const Arguments &command, Wanted wanted, Place caller,
                            const std::string &variable = {}) {
  const Fd file = Above2(memfd_create("input", MFD_CLOEXEC));
  if (!file || !WriteAll(file.Get(), input) || lseek(file.Get(), 0, SEEK_SET) != 0)
    return {FAIL_AT(caller, kErrCommand, "Failed to start %s, errno=%m", command[0].c_str()), {}};
  return RunTool(command, wanted, caller, file.Get(), variable);
}

ToolOutput RunWithInput(const Arguments &command, std::string_view input, Place caller, bool withErrors) {
  return RunToldBy(input, command, withErrors ? Wanted::kOutputAndErrors : Wanted::kOutput, caller);
}
int RunWithSecret(const Arguments &command, std::string_view secret, const std::string &variable, Place caller) {
  return RunToldBy(secret, command, Wanted::kSilence, caller, variable).status;
}
ToolOutput RunWithVariable(const Arguments &command, const std::string &variable, Place caller) {
  return RunTool(command, Wanted::kOutputAndErrors, caller, -1, variable);
}
