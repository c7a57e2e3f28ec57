#include "common/common.h"

#include <signal.h>
#include <tebosdk/home.h>
#include <tebosdk/share.h>

#include "common/accounts/homes.h"
#include "common/numbers.h"
#include "common/processes.h"
#include "common/tmp_files.h"
#include "index/index_internal.h"

namespace {

constexpr char kMediaQueue[] = "/var/spool/tebo_indexing_queue", kWaiting[] = "/tmp/teboindex.timestamp";
bool IsBelowServedHomes(std::string_view path) { return path.starts_with(std::string(kLocalHomes) + '/'); }

using Share = Owned<TEBOSHARE, TEBOShareFree>;
using Home = Owned<TEBO_HOME_CHECK_RESULT, TEBOHomeCheckResultFree>;

// What packages keep in users' homes is theirs to index.
constexpr struct {
  const char *folder, *settings, *key;
} kPersonal[] = {{"photo", "/var/packages/PictoPort/etc/settings.conf", "runpersonalpictoport"},
                 {"music", "/var/packages/TunePort/etc/audio.conf", "enable_personal_library"}};

bool IsInHomesOfVolume(const char *path) {
  const std::vector<std::string_view> parts = Split(std::string_view(path), "/");
  return parts.size() > 1 && parts[0].starts_with("volume") && parts[1].size() == 5 &&
         strncasecmp(parts[1].data(), "homes", 5) == 0;
}

void WakeDaemon() {
  if (AskDaemon("/var/run/teboindexd.pid", SIGUSR1) >= 0) {
    unlink(kWaiting);
    return;
  }
  if (IsOwnFile(kWaiting)) return;
  LOG(LOG_ERR, "Indexing daemon is not running");
  if (const Fd mark = Open(kWaiting, O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW); mark && fchmod(mark.Get(), 0777) != 0)
    LOG(LOG_ERR, "%m");
}

void Append(const std::string &line) {
  const AsRoot root;
  if (!root) LOG(LOG_ERR, "Fail to seteuid(0).");
  const auto open = [] {
    Fd queue = Open(kMediaQueue, O_WRONLY | O_APPEND | O_CREAT);
    if (!queue) FAIL(kErrOpen, "%m: failed to open %s", kMediaQueue);
    return queue;
  };
  AppendToQueue(open, kMediaQueue, line, [](const Fd &) { WakeDaemon(); });
}

const char *Letter(int what) {
  switch (what) {
    case INDEX_ADDED:
      return "a";
    case INDEX_DELETED:
      return "d";
    case INDEX_FOLDER_ADDED:
      return "A";
    case INDEX_RENAMED:
      return "n";
    case INDEX_MEDIA_FOLDER_DELETED:
      return "D";
    case INDEX_MEDIA_PASS_O:
      return "O";
    case INDEX_MEDIA_PASS_o:
      return "o";
    case INDEX_MEDIA_AGAIN:
      return "R";
    case INDEX_MEDIA_FOLDER_RENAMED:
      return "N";
    default:
      return nullptr;
  }
}

void Queue(const std::string &prefix, int what, const std::string &path, const std::string &oldPath = "") {
  const char *letter = Letter(what);
  if (!letter) return LOG(LOG_ERR, "unsupported mode: %d, path: %s", what, path.c_str());
  std::string lines;
  // A name with a line feed would add lines of its own: its folder is read anew.
  if (HasLineFeed(path) || HasLineFeed(oldPath)) {
    for (const std::string &each : {path, oldPath})
      if (!each.empty()) lines += prefix + "A:" + FolderWithoutLineFeed(each) + '\n';
  } else {
    lines = prefix + letter + ':' + path + (oldPath.empty() ? "" : ':' + oldPath) + '\n';
  }
  Append(lines);
}

}  // namespace

char *TEBOPathResolve(const char *path, char *buffer, int size) {
  if (!path || !buffer || size < 1) return nullptr;
  std::string full = path;
  if (*path != '/') {
    if (full.size() > 2 && full.starts_with("./")) full.erase(0, 2);
    const Heap<char> here(getcwd(nullptr, 0));
    if (!here) return nullptr;
    full = std::string(here.get()) + '/' + full;
  } else if (!IsBelowServedHomes(full)) {
    return const_cast<char *>(path);
  }
  const Heap<char> resolved(IsBelowServedHomes(full) ? realpath(full.c_str(), nullptr) : nullptr);
  if (!resolved && *path == '/') return const_cast<char *>(path);
  return CopyText(buffer, static_cast<size_t>(size), resolved ? resolved.get() : full) ? buffer : nullptr;
}

int TEBOIndexIsPersonalPackagePath(const char *path, const char *folder, char *user, int size) {
  if (INVALID(!path || !folder)) return 0;
  Home home;
  if (TEBOServiceHomePathCheck(path, 1, 1, Out(home)) <= 0) return 0;
  if (user && size > 0) CopyText(user, static_cast<size_t>(size), home->userName);
  const std::string full = FullPath(path);
  const Heap<char> top(realpath(home->homePath, nullptr));
  const std::string start = std::string(top ? top.get() : home->homePath) + '/' + folder;
  return strncasecmp(full.c_str(), start.c_str(), start.size()) == 0 &&
         (full.size() == start.size() || full[start.size()] == '/');
}

int TEBOIndexIsEnabled(const char *path, int *recycled) {
  const AsRoot root;
  if (!path) return 0;
  const int isRecycled = TEBOShareIsShareRecycle(path);
  if (recycled) *recycled = isRecycled;
  if (isRecycled) return 0;
  if (IsInHomesOfVolume(path)) {
    for (const auto &each : kPersonal)
      if (TLIBCFileCheckKeyValue(each.settings, each.key, "yes", 0) &&
          TEBOIndexIsPersonalPackagePath(path, each.folder, nullptr, 0))
        return 1;
    return 0;
  }
  Share share;
  return TEBOShareGetByAttrStr(path, 1, Out(share)) == 0 && share->status & SHARE_MEDIA_INDEX;
}

// Copies reach a file by its open folder, which lies in no share by that name.
static std::string RealPath(const char *path) {
  return std::string_view(path).starts_with("/proc/self/fd/") ? FullPath(path) : path;
}

// The same as TEBOIndexIsEnabled(). What lies in an indexed folder is indexed, too, but for a recycle bin.
static int IsIndexed(const std::string &path, int *recycled) {
  const size_t slash = path.rfind('/');
  if (ChangesTogether *together = Together();
      together && slash != std::string::npos && path.substr(slash + 1) != kRecycleBin) {
    const std::string folder = path.substr(0, slash);
    const auto [known, isNew] = together->media.try_emplace(folder);
    if (isNew) known->second = TEBOIndexIsEnabled(folder.c_str(), nullptr);
    if (known->second) return 1;
  }
  return TEBOIndexIsEnabled(path.c_str(), recycled);
}

void TLIBTeboIndexAddEx(const char *path, const char *oldPath, int what, const char *user, int flag) {
  const AsRoot root;
  if (!TEBOIndexIsNeed()) return;
  const bool renamed = what == INDEX_RENAMED || what == INDEX_MEDIA_FOLDER_RENAMED;
  if (INVALID(!path || (renamed && !oldPath))) return;
  const std::string prefix = user ? Format("%s:%d:", user, flag ? 1 : 0) : "";
  if (INVALID(HasLineFeed(prefix))) return;
  if (what == INDEX_MEDIA_PASS_O || what == INDEX_MEDIA_PASS_o) return Queue(prefix, what, path);
  char buffer[PATH_MAX], oldBuffer[PATH_MAX];
  const std::string real = RealPath(path), oldReal = renamed ? RealPath(oldPath) : "";
  const char *now = TEBOPathResolve(real.c_str(), buffer, sizeof buffer);
  if (!now) return;
  struct stat status;
  const bool exists = stat(now, &status) == 0;
  if (what == INDEX_MEDIA_AGAIN) {
    if (exists && !TEBOIndexIsEnabled(now, nullptr)) return;
    const char *again = exists ? now : path;
    if (!IsQueued(kMediaQueue, std::string("R:") + again)) Queue(prefix, what, again);
    return;
  }
  int recycled = 0, oldRecycled = 0;
  const int indexed = IsIndexed(now, &recycled);
  if (!renamed) {
    if (indexed) Queue(prefix, what, now);
    return;
  }
  const char *before = TEBOPathResolve(oldReal.c_str(), oldBuffer, sizeof oldBuffer);
  if (!before || !exists) return;
  const int wasIndexed = IsIndexed(before, &oldRecycled);
  if (!indexed && !wasIndexed) return;
  const bool isFolder = S_ISDIR(status.st_mode);
  if (wasIndexed && recycled) return Queue(prefix, isFolder ? INDEX_MEDIA_FOLDER_DELETED : INDEX_DELETED, before);
  if (indexed && oldRecycled) return Queue(prefix, isFolder ? INDEX_FOLDER_ADDED : INDEX_ADDED, now);
  Queue(prefix, isFolder ? INDEX_MEDIA_FOLDER_RENAMED : INDEX_RENAMED, now, before);
}

void TLIBTeboIndexAdd(const char *path, int what) {
  TLIBTeboIndexAddEx(path, nullptr, what == INDEX_DELETED ? int{INDEX_MEDIA_FOLDER_DELETED} : what, nullptr, 0);
}

void TEBOIndex(const char *path, const char *oldPath, int what) { TLIBTeboIndexAddEx(path, oldPath, what, nullptr, 0); }
