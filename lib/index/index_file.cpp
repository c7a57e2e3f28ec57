#include "common/common.h"

#include <sys/socket.h>
#include <sys/statvfs.h>
#include <sys/un.h>
#include <tebosdk/ea.h>
#include <tebosdk/share.h>

#include "base/deadline.h"
#include "common/numbers.h"
#include "index/index_internal.h"

namespace {

constexpr char kShareQueue[] = "TEBO@file_index_queue", kDatabase[] = "TEBO@.fileindexdb";
constexpr int kTries = 16;

using Share = Owned<TEBOSHARE, TEBOShareFree>;

struct IndexedPath {
  std::string inShare;
  std::shared_ptr<TEBOSHARE> share;
  bool IsIndexed() const { return share->status & SHARE_FILE_INDEX; }
  bool IsRecycled() const {
    const std::string_view path = inShare;
    return path.starts_with(kRecycleBin) && (path.size() == strlen(kRecycleBin) || path[strlen(kRecycleBin)] == '/');
  }
};

bool IsIndexable(const std::string &path) {
  const size_t end = path.find('/', 1);
  if (end == std::string::npos || end + 1 == path.size()) return false;
  const std::string_view volume = std::string_view(path).substr(1, end - 1);
  if (!NumberAfter("volume", volume) && !NumberAfter("volumeGluster", volume)) return false;
  for (const char *own : {"/@eaDir", "/TEBO@.fileindexdb", "/TEBO@file_index_queue", "/.TEBOQPLDB", "/.DS_Store"})
    if (path.find(own) != std::string::npos) return false;
  return true;
}

std::shared_ptr<TEBOSHARE> ShareOf(const std::string &path) {
  if (ChangesTogether *together = Together()) {
    const std::string folder = path.substr(0, path.rfind('/'));
    const auto [known, isNew] = together->shares.try_emplace(folder);
    if (Share share; isNew && TEBOShareGetByAttrStr(folder.c_str(), 1, Out(share)) == 0)
      known->second = std::move(share);
    if (known->second) return known->second;
  }
  Share share;
  return TEBOShareGetByAttrStr(path.c_str(), 1, Out(share)) == 0 ? std::move(share) : nullptr;
}

std::optional<IndexedPath> Find(const char *path, Place caller = Here()) {
  const std::string full = FullPath(path);
  IndexedPath found;
  if (!IsIndexable(full) || !(found.share = ShareOf(full)))
    return TLIBCErrSetEx(kErrBadParameter, caller.file, caller.line), std::nullopt;
  const size_t folder = strlen(found.share->szPath);
  found.inShare = full.size() > folder ? full.substr(folder + 1) : "";
  return found;
}

// A name with a line feed would add lines of its own: its folder is read anew, or the whole share.
std::string FolderLine(const std::string &path) {
  const std::string folder = FolderWithoutLineFeed(path);
  return folder.empty() ? "R:\n" : "A:" + folder.substr(0, folder.size() - 1) + '\n';
}

std::string Line(int what, const std::string &path, const std::string &oldPath) {
  if (HasLineFeed(path) || HasLineFeed(oldPath)) return FolderLine(path) + (oldPath.empty() ? "" : FolderLine(oldPath));
  switch (what) {
    case INDEX_ADDED:
      return "a:" + path + '\n';
    case INDEX_DELETED:
      return "d:" + path + '\n';
    case INDEX_FOLDER_ADDED:
      return "A:" + path + '\n';
    case INDEX_RENAMED:
      return "N:" + path + ':' + oldPath + '\n';
    case INDEX_UPDATED:
      return "U:" + path + '\n';
    case INDEX_FOLDER_DELETED:
      return "D:" + path + '\n';
    case INDEX_REBUILD:
      return "R:\n";
    default:
      return {};
  }
}

// The queue of a share; everybody may write in the folder that it lies in.
Fd OpenQueue(const char *share) {
  for (int i = 0; i < kTries; i++) {
    Fd queue(TEBOEAOpen(EA_LAYOUT_FOLDER, share, kShareQueue, O_WRONLY | O_APPEND, 0));
    if (queue) return queue;
    if (errno == ENOENT) {
      queue.Reset(TEBOEAOpen(EA_LAYOUT_FOLDER, share, kShareQueue, O_WRONLY | O_APPEND | O_CREAT | O_EXCL, 0));
      if (queue && fchmod(queue.Get(), 0644) == 0) return queue;
      if (errno == EEXIST) continue;
      LOG(LOG_ERR, "Failed to open %s of %s (%m).", kShareQueue, share);
    } else if (errno != EACCES && errno != EPERM) {
      break;
    }
    Pause(1'000'000);
  }
  return Fd();
}

void Tell(const TEBOSHARE &share, const std::string &line) {
  char path[PATH_MAX];
  if (line.empty() || TEBOEAPath(EA_LAYOUT_FOLDER, share.szPath, kShareQueue, path, sizeof path, 0) < 0) return;
  const AsRoot root;
  if (!root) LOG(LOG_ERR, "Fail to seteuid(0) %m");
  if (line == "R:\n" && IsQueued(path, "R:")) return;
  AppendToQueue([&] { return OpenQueue(share.szPath); }, path, line,
                [](const Fd &queue) {
                  if (queue && fsync(queue.Get()) != 0) LOG(LOG_ERR, "Failed to write data. (%m)");
                });
}

}  // namespace

int TEBOFileIndexIsEnabled(const char *path) {
  Share share;
  return path && TEBOShareGetByAttrStr(path, 1, Out(share)) == 0 && share->status & SHARE_FILE_INDEX;
}

void TLIBTeboFileIndexAdd(const char *path, const char *oldPath, int what) {
  TEBOInitSupportValue();
  if (!gfSupportFileIndex) return (void)RECORD(kErrModelLacks);
  const bool isRenamed = what == INDEX_RENAMED;
  if (INVALID(!path || !*path || (isRenamed && (!oldPath || !*oldPath)))) return;
  const auto now = Find(path), before = isRenamed ? Find(oldPath) : std::nullopt;
  const bool enters = now && !now->IsRecycled(), leaves = before && !before->IsRecycled();
  if (!enters && !leaves) return (void)RECORD(kErrBadParameter);
  const bool isIndexed = enters && now->IsIndexed(), wasIndexed = leaves && before->IsIndexed();
  if (!isIndexed && !wasIndexed) return (void)RECORD(kErrFeatureOff);
  if (!isRenamed) return Tell(*now->share, Line(what, now->inShare, ""));
  if (enters && leaves && std::string_view(now->share->szPath) == before->share->szPath)
    return Tell(*now->share, Line(what, now->inShare, before->inShare));
  // Each index knows only its own share, and none a recycle bin.
  if (wasIndexed) Tell(*before->share, Line(INDEX_FOLDER_DELETED, before->inShare, ""));
  if (isIndexed) Tell(*now->share, Line(INDEX_FOLDER_ADDED, now->inShare, ""));
}

int TLIBTeboFileIndexNotify(const char *share, int off) {
  const AsRoot root;
  TEBOInitSupportValue();
  if (!gfSupportFileIndex) return RECORD(kErrModelLacks);
  constexpr std::string_view kSocket = "/tmp/fileindexd.sck";
  struct {
    int32_t off;
    char share[496];
  } request = {off, {}};
  if (share) CopyText(request.share, 493, share);
  sockaddr_un address = {};
  address.sun_family = AF_UNIX;
  kSocket.copy(address.sun_path, sizeof address.sun_path);
  const Fd daemon(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
  const auto length = static_cast<socklen_t>(offsetof(sockaddr_un, sun_path) + kSocket.size());
  constexpr int kToConnect = 10, kToAnswer = 60;
  for (Deadline end(kToConnect); connect(daemon.Get(), reinterpret_cast<const sockaddr *>(&address), length) != 0;)
    if (errno != EAGAIN || !end.Sleep()) return RECORD(kErrOpen);  // it waits once many have asked
  if (send(daemon.Get(), &request, sizeof request, MSG_NOSIGNAL) != sizeof request) return RECORD(kErrWrite);
  int32_t reply;
  if (!Deadline(kToAnswer).WaitFor(daemon.Get()) || recv(daemon.Get(), &reply, sizeof reply, 0) != sizeof reply)
    return RECORD(kErrRead);
  return reply < 0 ? -1 : 0;
}

int TLIBTeboFileIndexSpaceEnough(const char *sharePath) {
  if (INVALID(!sharePath)) return -1;
  char database[PATH_MAX], volume[PATH_MAX];
  if (TEBOEAPath(EA_LAYOUT_FOLDER, sharePath, kDatabase, database, sizeof database, 0) < 0) return -1;
  if (TEBOShareVolPathGet(database, volume, sizeof volume) < 0) return RECORD(kErrNoVolume);
  struct statvfs status;
  if (statvfs(volume, &status) != 0) return FAILED("statfs(%s) fail %m", volume);
  return uint64_t{status.f_bavail} * status.f_frsize >= 10 << 20;
}
