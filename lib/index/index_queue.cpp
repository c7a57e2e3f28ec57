#include "common/common.h"

#include <sys/file.h>
#include <tebosdk/steps/index.h>

#include <set>

#include "base/forks.h"
#include "base/lock_file.h"
#include "common/foreign_files.h"
#include "index/index_internal.h"

namespace {

std::optional<ChangesTogether> together;
int begun = 0;
std::set<std::string> heldUp;  // queues whose lock somebody keeps: each line would wait for him

void TellTogether() {
  const AsRoot root;
  for (const ChangesTogether::Queue &queue : together->queues) queue.told(queue.file);
  together.emplace();
}

}  // namespace

ChangesTogether *Together() { return together ? &*together : nullptr; }

void TEBOIndexTogether(int begins) {
  const KeepRecord keep;
  if (begins && begun++ == 0) together.emplace(), heldUp.clear();
  if (begins || begun == 0 || --begun > 0) return;
  TellTogether();
  together.reset();
}

void AppendToQueue(const std::function<Fd()> &open, const std::string &path, const std::string &line,
                   void (*told)(const Fd &queue)) {
  Fd single, *queue = &single;
  if (together) {
    auto &queues = together->queues;
    auto found = std::find_if(queues.begin(), queues.end(), [&](const auto &each) { return each.path == path; });
    if (found == queues.end()) found = queues.insert(found, {path, Fd(), told});
    queue = &found->file;
  }
  const bool waits = !together || !heldUp.contains(path);
  if (!*queue || !waits) *queue = KeptFromForks::Opened(open);
  bool locked = false;
  for (Deadline end(waits ? 5 : 0); *queue;) {
    locked = flock(queue->Get(), LOCK_EX | LOCK_NB) == 0;
    if (locked && IsStillAt(*queue, path)) break;
    if (locked) *queue = KeptFromForks::Opened(open), locked = false;
    // Everybody who may read a queue can lock it: then the line, which is written as a whole, goes without.
    if (end.Sleep()) continue;
    if (waits) LOG(LOG_ERR, "Failed to lock file. (%m)");
    break;
  }
  if (!*queue) return;
  if (!locked && together) heldUp.insert(path);
  if (locked) heldUp.erase(path);
  struct stat before;
  locked = locked && fstat(queue->Get(), &before) == 0;
  const ssize_t count = write(queue->Get(), line.data(), line.size());
  const bool written = count == static_cast<ssize_t>(line.size());
  if (!written) LOG(LOG_ERR, "Failed to write data. (%m): %s", path.c_str());
  // A piece of a line would swallow the next one.
  if (!written && count > 0 && locked && ftruncate(queue->Get(), before.st_size) != 0)
    LOG(LOG_ERR, "Failed to cut off a piece of a line. (%m): %s", path.c_str());
  flock(queue->Get(), LOCK_UN);
  if (together && together->end.IsOver()) return TellTogether();
  if (written && !together) told(*queue);
}

bool IsQueued(const std::string &queue, std::string_view line) {
  for (const std::string &path : {queue + ".tmp", queue}) {
    // Users may have put anything where a share's queue lies.
    ShortLines lines(Open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK), 1 << 16);
    while (const auto queued = lines.Next())
      if (*queued == line) return true;
  }
  return false;
}

std::string FullPath(const char *path) {
  std::string folder = path;
  while (folder.size() > 1 && folder.ends_with('/')) folder.pop_back();
  std::string name = BaseName(folder);
  const bool isFolder = name == "." || name == "..";  // which has a name of its own
  if (isFolder)
    name.clear();
  else
    folder.resize(folder.size() - name.size());
  const Heap<char> resolved(realpath(folder.empty() ? "." : folder.c_str(), nullptr));
  if (!resolved && errno == ENOENT && folder.size() > 1 && !isFolder) {
    const std::string above = FullPath(folder.c_str());
    return above.empty() ? above : above + '/' + name;
  }
  if (!resolved) return {};
  return std::string(resolved.get()) + (resolved.get()[1] && !isFolder ? "/" : "") + name;
}
