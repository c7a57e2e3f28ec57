/*
 * Runs work in a forked child with a session of its own and gets the result back as text through a
 * pipe. The child sets isInside, so that OutliveCaller within the work runs it in place, and notes
 * in its environment who waits for it. WaitingCallers puts these notes over the parents that /proc
 * tells.
 */
#include "common/common.h"

#include "common/outlive_caller.h"

#include <signal.h>

#include <map>

#include "base/deadline.h"
#include "base/pipe.h"
#include "common/processes.h"
#include "common/spare_descriptors.h"

static bool isInside = false;

// A process of its own is nobody's child. What it starts finds here who waits for it: "process:caller/", for each around it.
static constexpr char kCallers[] = "TEBO_WAITING_CALLERS";

// Adds to what is noted already: when 200 works for 100 and 300 for 200, the last one has
// "200:100/300:200/". Only the child calls this, so its caller's environment stays as it was.
static void NoteCaller(pid_t caller) {
  const char *const around = getenv(kCallers);
  setenv(kCallers, Format("%s%d:%d/", around ? around : "", getpid(), caller).c_str(), 1);
}

std::vector<pid_t> WaitingCallers() {
  std::map<pid_t, pid_t> callers;
  for (const ProcessFacts &process : ListProcesses()) callers[process.id] = process.parent;
  const char *const noted = getenv(kCallers);
  for (const std::string_view each : Split(std::string_view(noted ? noted : ""), "/")) {
    // Without a colon the second half comes out empty. With npos it would be the whole item again,
    // as npos + 1 is 0.
    const size_t colon = std::min(each.find(':'), each.size() - 1);
    const auto process = ParseNumber<pid_t>(each.substr(0, colon)), caller = ParseNumber<pid_t>(each.substr(colon + 1));
    if (process && caller) callers[*process] = *caller;
  }
  std::vector<pid_t> waiting;
  for (pid_t each = getpid(); each > 1; each = std::exchange(callers[each], 0)) waiting.push_back(each);  // no circles
  return waiting;
}

// Whether a process of a session still runs.
static bool IsAtWork(pid_t session) {
  const auto processes = ListProcesses();
  return std::any_of(processes.begin(), processes.end(),
                     [=](const ProcessFacts &each) { return each.session == session && each.state != 'Z'; });
}

// The child's setsid() has made its id that of the session, which the programs it starts inherit.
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
  const pid_t waiting = getpid();
  const pid_t child = TLIBCProcForkChildNoWait();
  if (child < 0) return FAIL_AT(caller, kErrFork, "Failed to fork, errno=%m"), std::nullopt;
  if (child == 0) {
    isInside = true;
    NoteCaller(waiting);
    setsid();  // so that a kill of the caller's group spares this process
    signal(SIGPIPE, SIG_IGN);
    const int result = work();
    WriteAll(pipe.in.Get(), Format("%d %d %d %s", result, TLIBCErrGet(), TLIBCErrorGetLine(), TLIBCErrorGetFile()));
    _exit(0);
  }
  // As long as this end is open here too, ReadAll would wait for more and never return.
  pipe.in.Reset();
  const std::string answer = ReadAll(pipe.out.Get()).value_or("");
  int result, code, line, file = 0;
  // sscanf doesn't count %n, so 3 is a full answer. "-1 7 42 a.cpp" sets file to 8, where the name
  // begins; it comes last since it may have spaces.
  if (sscanf(answer.c_str(), "%d %d %d %n", &result, &code, &line, &file) < 3 || !file) {
    WaitForToolsOf(child);
    return FAIL_AT(caller, kErrCommand, "The process that was to do this has ended before"), std::nullopt;
  }
  if (result < 0) TLIBCErrSetEx(code, answer.c_str() + file, line);
  return result;
}
