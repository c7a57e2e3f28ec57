#include "common/common.h"

#include "common/outlive_caller.h"

#include <signal.h>

#include "base/deadline.h"
#include "common/processes.h"

static bool isInside = false;

// Whether a process of a session still runs.
static bool IsAtWork(pid_t session) {
  const auto processes = ListProcesses();
  return std::any_of(processes.begin(), processes.end(),
                     [=](const ProcessFacts &each) { return each.session == session && each.state != 'Z'; });
}

void WaitForToolsOf(pid_t session) {
  for (Deadline end(60); IsAtWork(session) && end.Sleep();) continue;
}

// A line, or nothing when the process has ended before. The pipe's end tells neither: another thread of the caller may have
// forked while it was open.
static std::string ReadLine(int fd, pid_t process) {
  std::string line;
  for (char block[512]; !line.ends_with('\n');) {
    const bool isAlive = TLIBCProcAlive(process);
    if (!Deadline(1).WaitFor(fd)) {
      if (isAlive) continue;
      return {};
    }
    const ssize_t count = read(fd, block, sizeof block);
    if (count == 0 || (count < 0 && errno != EINTR)) return {};
    if (count > 0) line.append(block, static_cast<size_t>(count));
  }
  line.pop_back();
  return line;
}

std::optional<int> OutliveCaller(const std::function<int()> &work, Place caller) {
  return isInside ? work() : InOwnProcess(work, caller);
}

std::optional<int> InOwnProcess(const std::function<int()> &work, Place caller) {
  int ends[2];
  if (pipe2(ends, O_CLOEXEC) != 0) return FAIL_AT(caller, kErrOpen, "Failed to make a pipe, errno=%m"), std::nullopt;
  const Fd reader(ends[0]);
  Fd writer(ends[1]);
  const pid_t child = TLIBCProcForkChildNoWait();
  if (child < 0) return FAIL_AT(caller, kErrFork, "Failed to fork, errno=%m"), std::nullopt;
  if (child == 0) {
    isInside = true;
    setsid();  // so that a kill of the caller's group spares this process
    signal(SIGPIPE, SIG_IGN);
    const int result = work();
    WriteAll(writer.Get(), Format("%d %d %d %s\n", result, TLIBCErrGet(), TLIBCErrorGetLine(), TLIBCErrorGetFile()));
    _exit(0);
  }
  writer.Reset();
  const std::string answer = ReadLine(reader.Get(), child);
  int result, code, line, file = 0;
  if (sscanf(answer.c_str(), "%d %d %d %n", &result, &code, &line, &file) < 3 || !file) {
    WaitForToolsOf(child);
    return FAIL_AT(caller, kErrCommand, "The process that was to do this has ended before"), std::nullopt;
  }
  if (result < 0) TLIBCErrSetEx(code, answer.c_str() + file, line);
  return result;
}
