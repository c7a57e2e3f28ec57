// Changes of which plug-ins hear before and after them.
#pragma once

#include <tebosdk/plugin.h>

#include "common/common.h"

using PluginRun = Owned<TLIBPLUGIN, TLIBPluginExit>;

// Runs the plug-ins, makes the change and runs them again: facts(run, result) puts into the run what they are told, 0 or
// -1; change() gives the result, and has let go of its locks by then. What plug-ins do changes neither the result nor the
// error record. -1, recorded, when their run can't be opened: then nothing was done.
template <class Facts, class Change>
int ChangeWithPlugins(const char *module, const char *event, const Facts &facts, const Change &change,
                      Place caller = Here()) {
  PluginRun run;
  if (TLIBPluginSDKInit(module, event, Out(run)) < 0) {
    LogLineWithRecord(LOG_ERR, caller.file, caller.line, "Fail to do plugin init");
    return -1;
  }
  const auto tell = [&](int stage, int result) {
    const KeepRecord keep;
    if (facts(run.get(), result) < 0 || TLIBPluginAction(stage, run.get()) < 0)
      LogLine(LOG_ERR, caller.file, caller.line, "Fail to execute %s plugin (%s)", event,
              stage == SDK_PLUGIN_PRE ? "PRE" : "POST");
  };
  tell(SDK_PLUGIN_PRE, 0);
  const int result = change();
  tell(SDK_PLUGIN_POST, result);
  return result;
}
