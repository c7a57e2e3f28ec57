#include "common/common.h"

#include <sys/wait.h>
#include <tebosdk/plugin.h>

#include "base/deadline.h"
#include "plugin/plugin_internal.h"

namespace {

const char *OptionOf(int stage) { return stage == SDK_PLUGIN_PRE ? "--pre" : "--post"; }

[[noreturn]] void BecomePlugin(const char *path, int stage) {
  if (TLIBCFileExist(path))
    TLIBCExecl(path, TLIBC_EXEC_REPLACE, OptionOf(stage), nullptr);
  else
    RECORD(kErrVanished);
  FAILED_BY("Fail to execute service plugin script (%s %d) ", path, stage);
  _exit(1);
}

// How long the plug-ins of an event may take. Before an unmount they end what works on the volume.
Deadline EndOf(const PTLIBSZLIST plugins, int stage) {
  const bool isUnmount = stage == SDK_PLUGIN_PRE && strstr(plugins->items[0], "/volume/unmount/");
  return Deadline(isUnmount ? 600 : 60);
}

// Whether a plug-in has ended well. One that hangs isn't killed: it may be in the middle of something.
bool WaitForPlugin(pid_t id, const char *path, int stage, Deadline end) {
  int status;
  while (waitpid(id, &status, WNOHANG) != id)
    if (!end.Sleep()) return LOG(LOG_ERR, "%s %s doesn't end", path, OptionOf(stage)), false;
  return status == 0;
}

// Starts all plug-ins, then may wait for all. 0, or the code of the first failure.
int RunAll(PTLIBSZLIST plugins, int stage, bool waits) {
  int failure = 0;
  std::vector<pid_t> started;
  for (int i = 0; i < plugins->count && !failure; i++) {
    const pid_t plugin = TLIBCProcFork();
    if (plugin == 0) BecomePlugin(plugins->items[i], stage);
    if (plugin > 0)
      started.push_back(plugin);
    else
      failure = kErrFork;
  }
  if (!waits) return failure;
  const Deadline end = EndOf(plugins, stage);
  for (size_t i = 0; i < started.size(); i++)
    if (!WaitForPlugin(started[i], plugins->items[i], stage, end) && !failure) failure = kErrStep;
  return failure;
}

int Run(int stage, PTLIBPLUGIN run) {
  if (stage != SDK_PLUGIN_PRE && stage != SDK_PLUGIN_POST) return RECORD(kErrBadParameter);
  if (!TLIBPluginHasInit(run) || run->plugins->count == 0) return 0;
  fflush(nullptr);
  const bool waits = stage == SDK_PLUGIN_PRE || run->blocking;
  Fd answer;
  const pid_t host = ForkPluginHost(run->arguments, waits ? &answer : nullptr);
  if (host == 0) {
    if (stage == SDK_PLUGIN_POST)
      setsid();  // the change is made: they learn of it even if the caller's group is killed
    dprintf(STDOUT_FILENO, "%d", RunAll(run->plugins, stage, waits));
    _exit(0);
  }
  if (host < 0) return -1;
  if (!waits) return 0;
  const int failure = ParseNumber(ReadAll(answer.Get()).value_or("")).value_or(kErrStep);
  return failure ? RECORD(failure) : 0;
}

}  // namespace

int TLIBPluginAction(int stage, PTLIBPLUGIN run) {
  const AsRoot root;
  const KeepRecord keep;
  return Run(stage, run) < 0 ? FAILED_BY("Plugin action Failed ") : 0;
}
