#include <limits.h>
#include <signal.h>

#include "base/containers.h"
#include "base/deadline.h"
#include "base/replace.h"
#include "core_internal.h"

namespace {

struct Process : TLIBCPROC {
  char state;
};

std::optional<Process> ReadProcess(pid_t pid) {
  const auto status = ReadFile(Format("/proc/%d/status", pid));
  if (!status) return std::nullopt;
  Process process{};
  process.pid = pid;
  for (const std::string_view line : Split(*status, "\n")) {
    const size_t colon = line.find(':');
    const std::string_view key = line.substr(0, colon), value = Trim(line.substr(colon + 1));
    if (key == "Name") CopyText(process.name, sizeof process.name, value);
    if (key == "State") process.state = value[0];
    if (key == "PPid") process.parent = ParseNumber(value).value_or(0);
    if (key == "Uid") process.uid = ParseNumber<uid_t>(value.substr(0, value.find('\t'))).value_or(0);
  }
  return process;
}

std::string_view LastName(std::string_view path) { return path.substr(path.rfind('/') + 1); }

// A process goes by the path of its program, by the name it was started with, which may be a link's, and, when it is a
// script, by the script's path: then the kernel names the process after that.
template <class Fits>
bool GoesBy(pid_t pid, const Fits &fits) {
  const std::string folder = Format("/proc/%d/", pid);
  char target[PATH_MAX];
  const ssize_t length = readlink((folder + "exe").c_str(), target, sizeof target);
  std::string_view program(target, length < 0 ? 0 : static_cast<size_t>(length));
  constexpr std::string_view kReplaced = " (deleted)";  // by an update, while it runs
  if (program.ends_with(kReplaced)) program.remove_suffix(kReplaced.size());
  if (fits(program)) return true;

  const std::string line = ReadFile(folder + "cmdline").value_or("");
  const auto arguments = Split(line, std::string_view("\0", 1));
  for (size_t i = 0; i < arguments.size(); i++) {
    if (!fits(arguments[i])) continue;
    if (i == 0) return true;
    const auto process = ReadProcess(pid);
    if (process && LastName(arguments[i]).substr(0, sizeof process->name - 1) == process->name) return true;
  }
  return false;
}

template <class Fits>
std::optional<std::vector<pid_t>> Find(const Fits &fits) {
  const Dir folder(opendir("/proc"));
  if (!folder) return std::nullopt;
  std::vector<pid_t> pids;
  while (const dirent *entry = readdir(folder.get()))
    if (const auto pid = ParseNumber(entry->d_name); pid && GoesBy(*pid, fits) && !IsInContainer(*pid))
      pids.push_back(*pid);
  return pids;
}

// The processes of a base name or a full path.
std::optional<std::vector<pid_t>> FindNamed(const char *name) {
  const char *last = strrchr(name, '/');
  if (!last) return Find([&](std::string_view path) { return LastName(path) == name; });
  // /bin may be a link to /usr/bin. The file itself isn't resolved: many names may be links to one program.
  const Heap<char> folder(realpath(std::string(name, last + 1).c_str(), nullptr));
  const std::string resolved = std::string(folder ? folder.get() : "") + last;
  return Find([&](std::string_view path) { return path == name || path == resolved; });
}

}  // namespace

TLIBCPROC *TLIBCProcGetByPid(pid_t pid) {
  if (pid < 1) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  const auto process = ReadProcess(pid);
  if (!process) return RECORD(TLIBC_ERR_READ);
  auto *record = static_cast<TLIBCPROC *>(malloc(sizeof(TLIBCPROC)));
  if (!record) return RECORD(TLIBC_ERR_NO_MEMORY);
  *record = *process;
  return record;
}

int TLIBCProcAlive(pid_t pid) {
  if (pid < 1 || (kill(pid, 0) != 0 && errno != EPERM)) return 0;
  const auto process = ReadProcess(pid);
  return !process || process->state != 'Z';  // one that has ended and waits to be reaped is not alive
}

int TLIBCReadPidFile(const char *path) {
  if (!path || !*path) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  const auto text = ReadFile(path);
  if (!text) return errno == ENOENT ? 0 : RECORD(TLIBC_ERR_OPEN);
  const auto words = Split(*text);  // some daemons write more lines
  const int pid = words.empty() ? 0 : ParseNumber(words[0]).value_or(0);
  return pid > 0 ? pid : RECORD(TLIBC_ERR_READ);
}

int TLIBCProcAliveByPidFile(const char *path) { return TLIBCProcAlive(TLIBCReadPidFile(path)); }

int TLIBCProcSignalByPidFile(const char *path, int signal) {
  const int pid = TLIBCReadPidFile(path);
  if (pid < 0) return -1;
  return pid > 0 && kill(pid, signal) == 0 ? 0 : RECORD(TLIBC_ERR_FAILURE);
}

int TLIBCProcPidFileCreate(const char *path) {
  if (!path || !*path) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  // Nobody reads half a number, and a link or a file that somebody has put there is not written to.
  const int code = ReplaceFile(path, Format("%d\n", getpid()), 0644, Links::kReplace);
  return code ? RECORD(code) : 0;
}

int TLIBCPs(const char *name, pid_t *pids, int max) {
  if (!name || !*name || !pids || max < 1) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  const auto found = FindNamed(name);
  if (!found) return RECORD(TLIBC_ERR_OPEN);
  const size_t count = std::min(found->size(), static_cast<size_t>(max));
  std::copy_n(found->begin(), count, pids);
  return static_cast<int>(count);
}

int TLIBCBlProcessIsAlive(const char *name) {
  pid_t pid;
  return TLIBCPs(name, &pid, 1) > 0;
}

int TLIBCIsProcAlive(const char *pathEnd) {
  if (!pathEnd || !*pathEnd) return RECORD(TLIBC_ERR_BAD_PARAMETER), 0;
  const auto found = Find([&](std::string_view path) { return path.ends_with(pathEnd); });
  return found && !found->empty();
}

int TLIBCKill(const char *name, int) {
  if (!name || !*name) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  auto pids = FindNamed(name);
  if (!pids) return RECORD(TLIBC_ERR_OPEN);
  std::erase(*pids, getpid());
  for (const int signal : {SIGTERM, SIGKILL}) {
    for (const pid_t pid : *pids) kill(pid, signal);
    Deadline end(1);
    do std::erase_if(*pids, [](pid_t pid) { return !TLIBCProcAlive(pid); });
    while (!pids->empty() && end.Sleep());
  }
  return pids->empty() ? 0 : RECORD(TLIBC_ERR_FAILURE);
}
