/*
 * Finds the plug-ins for an event and prepares the run that TLIBPluginAction later takes. Files
 * are gathered from the event's subfolder of each folder, and a forked host asks them all for
 * their interface version. The host writes back the paths that fit and closes its output, which
 * lets the caller go on, and only then ends the programs that don't fit.
 */
#include "common/common.h"

#include <tebosdk/plugin.h>

#include <list>

#include "base/program.h"
#include "plugin/plugin_internal.h"

namespace {

using PluginRun = Owned<TLIBPLUGIN, TLIBPluginExit>;

// A program that is asked for its interface version. What lies in the folder may be no plug-in: it may wait for ever, or
// leave a daemon that keeps its output.
class Candidate {
 public:
  // The program starts right here, so that all candidates run side by side while the first is
  // still being read. If it can't be started, answer_ stays empty and the candidate doesn't fit.
  explicit Candidate(const char *file) : file_(file) {
    Pipe pipe;
    if (pipe &&
        run_.Start(
            {.path = file, .arguments = {file, "--sdk-mod-ver", nullptr}, .output = pipe.in.Get(), .ownGroup = true}))
      answer_ = std::move(pipe.out);
  }
  const char *File() const { return file_; }

  bool Fits(int major, int minor, const Deadline &end) {
    const std::string line = FirstLine(end);
    int pluginMajor, pluginMinor;
    // The major version must be equal, the minor one no higher than the interface's: for 1.2,
    // plug-ins of 1.0 and 1.2 fit, those of 1.3 and 2.0 don't.
    return fits_ = sscanf(line.c_str(), "%d.%d", &pluginMajor, &pluginMinor) == 2 && pluginMajor == major &&
                   pluginMinor <= minor;
  }

  // Or each change would leave one that never ends.
  void EndUnlessItFits(const Deadline &end) {
    if (fits_ || !answer_) return;
    // With the reading end closed, a program that still writes gets SIGPIPE, which ends it unless
    // it handles that.
    answer_.Reset();
    if (run_.Wait(end)) return;
    LOG(LOG_ERR, "%s is no plug-in, and doesn't end when it is asked", file_);
    run_.GiveUp();
  }

 private:
  std::string FirstLine(const Deadline &end) const {
    std::string line;
    // One byte at a time, so that the deadline holds before each read. The limit stops a program
    // that writes on without a newline.
    for (char next; answer_ && line.size() < 1023 && run_.WaitForOutput(answer_.Get(), end); line += next)
      if (TEMP_FAILURE_RETRY(read(answer_.Get(), &next, 1)) != 1 || next == '\n') break;
    return line;
  }

  // Not a copy: the list of files must outlive the candidate.
  const char *file_;
  Fd answer_;
  ProgramRun run_;
  bool fits_ = false;
};

int CollectFiles(const std::string &folder, StringList &files) {
  struct stat status;
  // An event without a folder has no plug-ins, which is no error.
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
    std::list<Candidate> candidates;
    for (const char *file : files) candidates.emplace_back(file);
    const Deadline end(10);  // for all together
    // The terminating zero goes along and separates the paths, since a file name may contain any
    // other character but a slash.
    for (Candidate &each : candidates)
      if (each.Fits(major, minor, end)) WriteAll(STDOUT_FILENO, {each.File(), strlen(each.File()) + 1});
    close(STDOUT_FILENO);  // the caller goes on
    for (Candidate &each : candidates) each.EndUnlessItFits(end);
    _exit(0);
  }
  const auto plugins = host > 0 ? ReadAll(answer.Get()) : std::nullopt;
  if (!plugins) return -1;
  for (const std::string_view plugin : Split(*plugins, {"\0", 1}))
    if (TLIBCSzListPush(&run->plugins, std::string(plugin).c_str()) < 0) return -1;
  // Sorted by full path, so the folder comes before the file name. RunAll starts the plug-ins in
  // this order.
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
  // On success the run belongs to the caller; on failure the caller's pointer is null.
  return *run ? 0 : FAILED_BY("Plugin init Failed (envent %s) ", event);
}
