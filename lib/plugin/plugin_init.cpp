#include "common/common.h"

#include <tebosdk/plugin.h>

#include "plugin/plugin_internal.h"

namespace {

using PluginRun = Owned<TLIBPLUGIN, TLIBPluginExit>;

// Reads what a plug-in prints when it is asked for its interface version; NULL: it could not be started.
bool Fits(FILE *answer, int major, int minor) {
  char line[1024];
  int pluginMajor, pluginMinor;
  return answer && fgets(line, sizeof line, answer) && sscanf(line, "%d.%d", &pluginMajor, &pluginMinor) == 2 &&
         pluginMajor == major && pluginMinor <= minor;
}

int CollectFiles(const std::string &folder, StringList &files) {
  struct stat status;
  if (stat(folder.c_str(), &status) != 0 || !S_ISDIR(status.st_mode)) return 0;
  StringList names;
  if (TLIBCFileEnumDir(folder.c_str(), nullptr, 128, &names.get) < 0)
    return FAILED_BY("Plugin file enum fail!:%s", folder.c_str());
  for (const char *name : names)
    if (!files.Push(folder + "/" + name)) return -1;
  return 0;
}

// Adds those of the files that are plug-ins for the interface.
int AddPlugins(const StringList &files, int major, int minor, PTLIBPLUGIN run) {
  if (files.size() == 0) return 0;
  Fd answer;
  const pid_t host = ForkPluginHost(run->arguments, &answer);
  if (host == 0) {
    std::vector<FILE *> answers;  // all are asked at once
    for (const char *file : files) answers.push_back(TLIBCPopen(file, "--sdk-mod-ver", nullptr));
    for (int i = 0; i < files.size(); i++)
      if (Fits(answers[i], major, minor)) WriteAll(STDOUT_FILENO, {files[i], strlen(files[i]) + 1});
    _exit(0);
  }
  const auto plugins = host > 0 ? ReadAll(answer.Get()) : std::nullopt;
  if (!plugins) return -1;
  for (const std::string_view plugin : Split(*plugins, {"\0", 1}))
    if (TLIBCSzListPush(&run->plugins, std::string(plugin).c_str()) < 0) return -1;
  TLIBCSzListSortItems(run->plugins, 1);
  return 0;
}

PluginRun OpenRun(const char *event, PTLIBSZLIST folders, int major, int minor) {
  if (INVALID(!event || !folders)) return nullptr;
  PluginRun run(static_cast<PTLIBPLUGIN>(calloc(1, sizeof(TLIBPLUGIN))));
  if (!run || !(run->plugins = TLIBCSzListAlloc(1024)) || !(run->arguments = TLIBCSzHashAlloc(1024)))
    return RECORD(kErrFailure), nullptr;
  StringList files;
  for (int i = 0; i < folders->count; i++)
    if (CollectFiles(Format("%s/%s", folders->items[i], event), files) < 0) return nullptr;
  if (AddPlugins(files, major, minor, run.get()) < 0) return nullptr;
  run->enabled = 1;
  return run;
}

}  // namespace

int TLIBPluginInit(const char *event, PTLIBSZLIST folders, int major, int minor, PTLIBPLUGIN *run) {
  const AsRoot root;
  const KeepRecord keep;
  if (INVALID(!run)) return -1;
  *run = OpenRun(event, folders, major, minor).release();
  return *run ? 0 : FAILED_BY("Plugin init Failed (envent %s) ", event);
}
