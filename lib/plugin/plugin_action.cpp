#include "common/common.h"

#include <sys/wait.h>
#include <tebosdk/plugin.h>

#include "plugin/plugin_internal.h"

namespace {

[[noreturn]] void BecomePlugin(const char *path, int stage) {
  if (TLIBCFileExist(path))
    TLIBCExecl(path, TLIBC_EXEC_REPLACE, stage == SDK_PLUGIN_PRE ? "--pre" : "--post", nullptr);
  else
    RECORD(kErrVanished);
  FAILED_BY("Fail to execute service plugin script (%s %d) ", path, stage);
  _exit(1);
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
  for (const pid_t plugin : started) {
    int status;
    const bool ended = TEMP_FAILURE_RETRY(waitpid(plugin, &status, 0)) == plugin;
    if (!failure && (!ended || status != 0)) failure = kErrStep;
  }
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
