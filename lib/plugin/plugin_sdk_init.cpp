/*
 * Sets up a plug-in run for an event of a named module, whose pair of version numbers comes from a
 * table and goes to TLIBPluginInit with two folders.
 */
#include "common/common.h"

#include <tebosdk/plugin.h>

const TLIBPLUGINMODULE moduleMap[] = {
    {"share", 2, 0},
    {"user", 1, 0},
    {"service", 1, 0},
    {"net", 1, 0},
    {"group", 1, 0},
    {"task_scheduler", 1, 0},
    {"krl_client", 1, 0},
    {"dirsvs", 1, 0},
    {"pxm", 1, 0},
    {"volume", 1, 0},
    {"certificate", 1, 0},
    {"mykp", 1, 0},
    {"database_autoupdate", 1, 0},
    {nullptr, -1, -1},
};

int TLIBPluginSDKInit(const char *module, const char *event, PTLIBPLUGIN *run) {
  const KeepRecord keep;
  if (INVALID(!run)) return -1;
  *run = nullptr;
  if (INVALID(!module)) return -1;
  // The row with the null name ends the search, so an unknown module fails here with *run still
  // null.
  const TLIBPLUGINMODULE *row = moduleMap;
  while (row->name && strcmp(row->name, module) != 0) row++;
  if (INVALID(!row->name)) return -1;

  StringList folders;
  if (!folders.Push("/usr/libexec") || !folders.Push("/usr/local/libexec")) return -1;
  // The run exists only once this succeeds, so blocking is set after it.
  if (TLIBPluginInit(event, folders.get, row->major, row->minor, run) < 0) return -1;
  (*run)->blocking = strcmp(module, "share") == 0;
  return 0;
}
