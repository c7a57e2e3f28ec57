#include "common/common.h"

#include "common/outlive_caller.h"

#include <signal.h>

#include "base/deadline.h"
#include "base/pipe.h"
#include "common/processes.h"
#include "common/spare_descriptors.h"

static bool isInside = false;
static pid_t waitingCaller = 0;

pid_t WaitingCaller() { return waitingCaller ? waitingCaller : getpid(); }

// Whether a process of a session still runs.
static bool IsAtWork(pid_t session) {
  const auto processes = ListProcesses();
  return std::any_of(processes.begin(), processes.end(),
                     [=](const ProcessFacts &each) { return each.session == session && each.state != 'Z'; });
}

void WaitForToolsOf(pid_t session) {
  for (Deadline end(60); IsAtWork(session) && end.Sleep();) continue;
}

std::optional<int> OutliveCaller(const std::function<int()> &work, Place caller) {
  return isInside ? work() : InOwnProcess(work, caller);
}

std::optional<int> InOwnProcess(const std::function<int()> &work, Place caller) {
  const SpareDescriptors spare;  // or the work might end between two of its steps
  Pipe pipe;
  if (!pipe) return FAIL_AT(caller, kErrOpen, "Failed to make a pipe, errno=%m"), std::nullopt;
  const pid_t first = WaitingCaller();
  const pid_t child = TLIBCProcForkChildNoWait();
  if (child < 0) return FAIL_AT(caller, kErrFork, "Failed to fork, errno=%m"), std::nullopt;
  if (child == 0) {
    isInside = true;
    waitingCaller = first;
    setsid();  // so that a kill of the caller's group spares this process
    signal(SIGPIPE, SIG_IGN);
    const int result = work();
    WriteAll(pipe.in.Get(), Format("%d %d %d %s", result, TLIBCErrGet(), TLIBCErrorGetLine(), TLIBCErrorGetFile()));
    _exit(0);
  }
  pipe.in.Reset();
  const std::string answer = ReadAll(pipe.out.Get()).value_or("");
  int result, code, line, file = 0;
  if (sscanf(answer.c_str(), "%d %d %d %n", &result, &code, &line, &file) < 3 || !file) {
    WaitForToolsOf(child);
    return FAIL_AT(caller, kErrCommand, "The process that was to do this has ended before"), std::nullopt;
  }
  if (result < 0) TLIBCErrSetEx(code, answer.c_str() + file, line);
  return result;
}
