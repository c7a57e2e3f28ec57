#include "common/common.h"

#include <poll.h>
#include <signal.h>
#include <sys/apparmor.h>

#include "base/pipe.h"
#include "plugin/plugin_internal.h"

namespace {

constexpr char kPath[] = "/sbin:/bin:/usr/sbin:/usr/bin:/usr/tebo/sbin:/usr/tebo/bin:/usr/local/sbin:/usr/local/bin";

void LeaveCaller(int output) {
  const int null = open("/dev/null", O_RDWR);
  dup2(output < 0 ? null : output, STDOUT_FILENO);
  dup2(null, STDIN_FILENO);
  dup2(null, STDERR_FILENO);
  closelog();
  if (close_range(3, ~0U, 0) != 0)  // a kernel before 5.9
    for (int fd = 3, end = static_cast<int>(sysconf(_SC_OPEN_MAX)); fd < end; fd++) close(fd);
  signal(SIGCHLD, SIG_DFL);  // a caller that ignores it doesn't learn how its children end
  if (aa_is_enabled() && aa_change_onexec("unconfined") < 0)
    LOG(LOG_ERR, "AppArmor: change unconfined profile failed [%m]");
}

void EndWithoutReader(int) {
  pollfd answer = {.fd = STDOUT_FILENO};
  if (poll(&answer, 1, 0) > 0) _exit(1);
}

// A host looks like its caller to programs that check whether the caller is alive. So it ends when no process is left
// to read its answer, which the kernel signals, among other things.
void EndWithCaller() {
  signal(SIGIO, EndWithoutReader);
  sigset_t end;
  sigemptyset(&end);
  sigaddset(&end, SIGIO);
  sigprocmask(SIG_UNBLOCK, &end, nullptr);
  fcntl(STDOUT_FILENO, F_SETOWN, getpid());
  fcntl(STDOUT_FILENO, F_SETFL, O_ASYNC);
  EndWithoutReader(SIGIO);
}

bool SetEnvironment(PTLIBSZHASH arguments) {
  StringList names;
  if (TLIBCSzHashEnumKey(arguments, &names.get) < 0 || clearenv() != 0 || setenv("PATH", kPath, 1) != 0) return false;
  return std::all_of(names.begin(), names.end(),
                     [&](const char *name) { return setenv(name, TLIBCSzHashGetValue(arguments, name), 1) == 0; });
}

}  // namespace

pid_t ForkPluginHost(PTLIBSZHASH arguments, Fd *answer) {
  std::optional<Pipe> pipe;
  if (answer && !pipe.emplace()) return RECORD(kErrFork);
  if (answer) *answer = std::move(pipe->out);
  const pid_t host = TLIBCProcForkChildNoWait();
  if (host < 0) return RECORD(kErrFork);
  if (host > 0) return host;
  LeaveCaller(pipe ? pipe->in.Release() : -1);
  if (answer) EndWithCaller();
  if (!SetEnvironment(arguments)) _exit(1);
  return 0;
}
