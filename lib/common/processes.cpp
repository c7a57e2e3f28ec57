/*
 * Reads processes from the text files in /proc: ListProcesses takes a snapshot of them all, and
 * StartOfProcess tells one from a later one with its number. DaemonThatTakes checks the signal
 * masks of the process in a pid file, and AskDaemon sends the signal only after that.
 */
#include "common/common.h"

#include <signal.h>

#include "base/containers.h"
#include "common/processes.h"

// What stands behind the name in "12 (a name) S parent group session ..."
static std::vector<std::string_view> FactsIn(std::string_view line) {
  // The name may itself have spaces and brackets, so only the last ")" surely ends it. Index 0 is
  // then the state, the third field of the line.
  return Split(line.substr(std::min(line.rfind(')') + 1, line.size())));
}

std::vector<ProcessFacts> ListProcesses() {
  std::vector<ProcessFacts> processes;
  for (const std::string &path : Glob("/proc/[0-9]*/stat").value_or(std::vector<std::string>())) {
    const std::string line = ReadFirstLine(path).value_or("");
    const auto fields = FactsIn(line);
    // Also passes over a process that has ended since Glob found it, whose line is empty.
    if (fields.size() < 13) continue;
    const auto number = [](std::string_view text) { return ParseNumber<long long>(text).value_or(0); };
    processes.push_back({.id = atoi(line.c_str()),
                         .parent = static_cast<pid_t>(number(fields[1])),
                         .session = static_cast<pid_t>(number(fields[3])),
                         .state = fields[0][0],
                         .runTime = number(fields[11]) + number(fields[12])});
  }
  return processes;
}

pid_t DaemonThatTakes(int signal, const char *pidFile) {
  const pid_t pid = TLIBCReadPidFile(pidFile);
  const std::string status =
      pid > 0 && !IsInContainer(pid) ? ReadFile(Format("/proc/%d/status", pid)).value_or("") : "";
  for (const std::string_view line : Split(std::string_view(status), "\n"))
    for (const std::string_view key : {"SigCgt:", "SigIgn:", "SigBlk:"}) {
      const auto signals = line.starts_with(key) ? ParseNumber<uint64_t>(line.substr(key.size()), 16) : std::nullopt;
      // Signal n is bit n - 1: 15 is caught when SigCgt has 0x4000. One of the three masks is
      // enough, as the signal's default action then doesn't end the process at once.
      if (signals && *signals >> (signal - 1) & 1) return pid;
    }
  return 0;
}

int AskDaemon(const char *pidFile, int signal) {
  const pid_t pid = DaemonThatTakes(signal, pidFile);
  // Without the test of pid, kill(0, signal) would reach this process's own group.
  return pid && kill(pid, signal) == 0 ? 0 : RECORD(kErrFailure);
}

std::string StartOfProcess(pid_t id) {
  // That of its first thread: where a processor is emulated, what a process reads of itself lacks the time.
  const std::string line = ReadFirstLine(Format("/proc/%d/task/%d/stat", id, id)).value_or("");
  const auto fields = FactsIn(line);
  return fields.size() < 20 ? "" : std::string(fields[19]);
}
