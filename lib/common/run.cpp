#include "common/common.h"

#include "common/run_with_input.h"

#include <sys/mman.h>

#include "base/program.h"

namespace {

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

std::string LastLine(std::string_view text) {
  text = Trim(text);
  return std::string(text.substr(text.rfind('\n') + 1));
}

// What a tool writes as errors, or all that it says. A pipe would end it with its caller, in the middle of its work: an array
// that mdadm was changing stays frozen then. A service that it leaves behind may keep the descriptor, but fills no memory
// with it.
class Sayings {
 public:
  Sayings() : file_(Above2(memfd_create("errors", MFD_CLOEXEC | MFD_ALLOW_SEALING))) {}
  int Get() const { return file_.Get(); }
  std::string Text(off_t most = INT_MAX) const {
    fcntl(file_.Get(), F_ADD_SEALS, F_SEAL_GROW);
    const off_t size = lseek(file_.Get(), 0, SEEK_END), start = std::max<off_t>(size - most, 0);
    std::string text(static_cast<size_t>(std::max<off_t>(size - start, 0)), '\0');
    const ssize_t count = pread(file_.Get(), text.data(), text.size(), start);
    text.resize(static_cast<size_t>(std::max<ssize_t>(count, 0)));
    return text;
  }

 private:
  Fd file_;
};

using Listener = std::function<void(const std::string &text)>;

// What a tool says: to its end, or to a limit of bytes or time.
std::optional<std::string> ReadOutput(const ProgramRun &run, int fd, size_t limit, const Deadline &end,
                                      const Listener &watch) {
  std::string text;
  char block[16384];
  while (text.size() < limit && run.WaitForOutput(fd, end)) {
    const ssize_t count = TEMP_FAILURE_RETRY(read(fd, block, std::min(sizeof block, limit - text.size())));
    if (count < 0) return std::nullopt;
    if (count == 0) break;
    text.append(block, static_cast<size_t>(count));
    if (watch) watch(text);
  }
  return text;
}

constexpr int kKillAfter = 5;  // seconds for a tool that was told to end

enum class Wanted { kNothing, kOutput, kOutputAndErrors, kSilence };

ToolOutput RunTool(const ToolCall &call, Wanted wanted, Place caller, int input = -1, const std::string &variable = {},
                   size_t limit = SIZE_MAX, const Listener &watch = {}) {
  const char *tool = call.arguments[0].c_str();
  const bool isRead = wanted == Wanted::kOutput, isJoined = wanted == Wanted::kOutputAndErrors;
  std::optional<Pipe> output;
  if (isRead && !output.emplace()) return {FAIL_AT(caller, kErrCommand, "Failed to start %s, errno=%m", tool), {}};
  const Sayings errors;
  const std::vector<char *> environment = EnvironmentWith(variable);
  Program program{.path = tool, .environment = environment.data(), .input = input};
  const std::string patience[] = {"/usr/bin/timeout", Format("--kill-after=%d", kKillAfter),
                                  std::to_string(call.seconds)};
  if (call.seconds) {
    program.path = patience[0].c_str();
    for (const std::string &argument : patience) program.arguments.push_back(argument.c_str());
  }
  for (const std::string &argument : call.arguments) program.arguments.push_back(argument.c_str());
  program.arguments.push_back(nullptr);
  if (isRead) program.output = output->in.Get();
  if (isJoined) program.output = errors.Get();
  if (wanted != Wanted::kSilence) program.errors = errors.Get();
  ProgramRun run;
  if (!run.Start(program)) return {FAIL_AT(caller, kErrCommand, "Failed to start %s, errno=%m", tool), {}};
  // A tool that is stuck in the kernel, on a dead disk, doesn't even end when it is killed.
  const Deadline end = call.seconds ? Deadline(call.seconds + kKillAfter + 1) : Deadline::Never();
  std::optional<std::string> text("");
  if (isRead) {
    output->in.Reset();
    text = ReadOutput(run, output->out.Get(), limit, end, watch);
    output.reset();  // a tool that has more to say ends here
  }
  const std::optional<int> status = run.Wait(end);
  if (isJoined) text = errors.Text();
  if (!status && errno == ETIMEDOUT) {
    LogLine(LOG_ERR, caller.file, caller.line, "%s doesn't end", tool);
    return {124, *text};
  }
  if (!status || !text) return {FAIL_AT(caller, kErrCommand, "Failed to read what %s gives, errno=%m", tool), {}};
  if (*status == 0) return {0, *text};
  const std::string last = LastLine(errors.Text(1024));
  if (!WIFEXITED(*status))
    return {FAIL_AT(caller, kErrCommand, "%s ended by signal %d: %s", tool, WTERMSIG(*status), last.c_str()), *text};
  LogLine(LOG_ERR, caller.file, caller.line, "%s ended with %d: %s", tool, WEXITSTATUS(*status), last.c_str());
  return {WEXITSTATUS(*status), *text};
}

}  // namespace

std::string CommandLine(const Arguments &command) {
  std::string line;
  for (const std::string &argument : command) line.append(line.empty() ? "" : " ").append(argument);
  return line;
}

int Run(const ToolCall &call, Place caller) { return RunTool(call, Wanted::kNothing, caller).status; }
ToolOutput RunForOutput(const ToolCall &call, Place caller) { return RunTool(call, Wanted::kOutput, caller); }
ToolOutput RunForBeginning(size_t limit, const ToolCall &call, Place caller) {
  return RunTool(call, Wanted::kOutput, caller, -1, {}, limit);
}
ToolOutput RunWatched(const ToolCall &call, const Listener &watch, Place caller) {
  return RunTool(call, Wanted::kOutput, caller, -1, {}, SIZE_MAX, watch);
}
ToolOutput RunForOutputAndErrors(const ToolCall &call, Place caller) {
  return RunTool(call, Wanted::kOutputAndErrors, caller);
}
static ToolOutput RunToldBy(std::string_view input, const ToolCall &call, Wanted wanted, Place caller,
                            const std::string &variable = {}) {
  const Fd file = Above2(memfd_create("input", MFD_CLOEXEC));
  if (!file || !WriteAll(file.Get(), input) || lseek(file.Get(), 0, SEEK_SET) != 0)
    return {FAIL_AT(caller, kErrCommand, "Failed to start %s, errno=%m", call.arguments[0].c_str()), {}};
  return RunTool(call, wanted, caller, file.Get(), variable);
}

ToolOutput RunWithInput(const ToolCall &call, std::string_view input, Place caller, bool withErrors) {
  return RunToldBy(input, call, withErrors ? Wanted::kOutputAndErrors : Wanted::kOutput, caller);
}
int RunWithSecret(const ToolCall &call, std::string_view secret, const std::string &variable, Place caller) {
  return RunToldBy(secret, call, Wanted::kSilence, caller, variable).status;
}
ToolOutput RunWithVariable(const ToolCall &call, const std::string &variable, Place caller) {
  return RunTool(call, Wanted::kOutputAndErrors, caller, -1, variable);
}
