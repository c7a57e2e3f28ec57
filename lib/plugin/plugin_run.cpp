/*
 * Fills, switches and frees a plug-in run that was set up elsewhere. Named arguments go into the
 * run's hash through TLIBPluginSetArg, to which the setters for numbers, arrays and error codes
 * all lead. Setters give 0 or -1, and TLIBPluginExit frees the lists, the hash and the run, after
 * which the pointer is dead.
 */
#include "common/common.h"

#include <tebosdk/plugin.h>

static bool Takes(PTLIBPLUGIN run, const char *name) { return run && run->arguments && name && *name; }

int TLIBPluginSetArg(PTLIBPLUGIN run, const char *name, const char *value) {
  const KeepRecord keep;
  return Takes(run, name) && value && TLIBCSzHashSetValue(&run->arguments, name, value) >= 0 ? 0 : -1;
}

int TLIBPluginSetArgByInt(PTLIBPLUGIN run, const char *name, int value) {
  return TLIBPluginSetArg(run, name, std::to_string(value).c_str());
}

// For name X and values a, b this sets X_NUM=2, X_1=a and X_2=b. A null value leaves its number
// out but still counts in X_NUM. After a failure midway the earlier entries stay set.
int TLIBPluginSetArgByArray(PTLIBPLUGIN run, const char *name, const char *const *values, int count) {
  if (!Takes(run, name) || !values) return -1;
  if (TLIBPluginSetArgByInt(run, Format("%s_NUM", name).c_str(), count) < 0) return -1;
  for (int i = 0; i < count; i++)
    if (values[i] && TLIBPluginSetArg(run, Format("%s_%d", name, i + 1).c_str(), values[i]) < 0) return -1;
  return 0;
}

int TLIBPluginSetArgByTeboErrArray(PTLIBPLUGIN run, const char *name, const int *codes, int count) {
  if (!Takes(run, name) || !codes) return -1;
  if (TLIBPluginSetArgByInt(run, Format("%s_NUM", name).c_str(), count) < 0) return -1;
  for (int i = 0; i < count; i++) {
    const std::string item = Format("%s_%d", name, i + 1);
    // Codes get at least four hex digits: 255 becomes 0x00FF.
    if (TLIBPluginSetArg(run, item.c_str(), Format("0x%04X", codes[i]).c_str()) < 0) return -1;
  }
  return 0;
}

int TLIBPluginSetBlocking(PTLIBPLUGIN run, int blocking) {
  if (INVALID(!run)) return -1;
  run->blocking = blocking;
  return 0;
}

int TLIBPluginHasInit(PTLIBPLUGIN run) { return run ? run->enabled : 0; }

int TLIBPluginDisable(PTLIBPLUGIN run) {
  if (INVALID(!run)) return -1;
  run->enabled = 0;
  return 0;
}

void TLIBPluginExit(PTLIBPLUGIN run) {
  if (!run) return;
  const KeepRecord keep;
  TLIBCSzListFree(run->plugins);
  TLIBCSzHashFree(run->arguments);
  free(run);
}
