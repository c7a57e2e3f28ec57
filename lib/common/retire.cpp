#include "common/common.h"

#include "common/retire.h"

#include <tebosdk/ea.h>
#include <tebosdk/share.h>

#include "common/draft.h"
#include "common/folders.h"
#include "common/kernel/nfs_server.h"
#include "common/move_place.h"
#include "common/take_apart.h"
#include "common/tree.h"
#include "common/volumes/folder_clients.h"

namespace {

constexpr char kLeaving[] = "@leaving_", kCarried[] = ".carried", kLate[] = ".late";

// A folder that has left its name, out of its clients' way, until its copy has all that it holds. Its new name stands beside the
// old one, where only root makes any and no share can have it, and tells the inode of the copy, the folder's mode, and at last
// that the copy was whole, and when: what is another there from then on, its clients have changed.
struct Leaving {
  std::string path;
  unsigned long long copy;
  mode_t mode;
  std::optional<CopyClock> carried = {};
};

unsigned long long InodeOf(const struct stat &status) { return status.st_ino; }

std::string LeavingPrefix(const std::string &folder) {
  const size_t name = folder.rfind('/') + 1;
  return folder.substr(0, name) + kLeaving + folder.substr(name) + '.';
}

std::optional<Leaving> FindLeaving(const std::string &folder) {
  const std::string prefix = LeavingPrefix(folder);
  const size_t name = prefix.rfind('/') + 1;
  const Fd above = Open(prefix.substr(0, name).c_str(), O_RDONLY | O_DIRECTORY);
  const auto entries = above ? ListFolder(above.Get()) : std::nullopt;
  for (const FolderEntry &entry : entries.value_or(std::vector<FolderEntry>())) {
    Leaving found = {prefix.substr(0, name) + entry.name, 0, 0};
    if (found.path.ends_with(kLate))
      found.path.resize(found.path.size() - strlen(kLate));  // the folder itself may be gone
    int end = 0;
    if (!found.path.starts_with(prefix) ||
        sscanf(found.path.c_str() + prefix.size(), "%llu.%o%n", &found.copy, &found.mode, &end) != 2)
      continue;
    std::string_view rest = std::string_view(found.path).substr(prefix.size() + static_cast<size_t>(end));
    if (rest.empty()) return found;
    if (!rest.starts_with(kCarried)) continue;
    rest.remove_prefix(strlen(kCarried));
    const auto since = rest.starts_with('.') ? ParseNumber<int64_t>(rest.substr(1)) : std::nullopt;
    if (!rest.empty() && !since) continue;
    found.carried = CopyClock::From(since.value_or(INT64_MAX));  // older versions told no time
    return found;
  }
  return std::nullopt;
}

// On the disk before any client is let in.
bool NoteCarried(Leaving *leaving, int64_t since) {
  const std::string old = leaving->path, path = old + Format("%s.%lld", kCarried, static_cast<long long>(since));
  if (RenameToNew(AT_FDCWD, old, AT_FDCWD, path) != 0)
    return LOG(LOG_ERR, "Failed to rename %s to %s, errno=%m", old.c_str(), path.c_str()), false;
  fsync(Open(path.substr(0, path.rfind('/') + 1).c_str(), O_RDONLY | O_DIRECTORY).Get());
  TEBOEARename(old.c_str(), path.c_str(), -1, &kNoIndex);
  leaving->path = path;
  return true;
}

void GiveNameBack(const Leaving &leaving, const std::string &folder) {
  const KeepRecord keep;
  chmod(leaving.path.c_str(), leaving.mode);
  PutBack(leaving.path, folder);
}

// What can't go along gets a name beside the old place that people see.
void Show(const std::string &folder, mode_t mode, const std::string &place) {
  if (!IsFolder(folder)) return;
  const std::string shown = SetAside(folder, place);
  chmod(shown.c_str(), mode);
  LOG(LOG_WARNING, "A part of %s that has not moved is in %s", place.c_str(), shown.c_str());
}

// Older versions have deleted it there, and may have been killed.
void RemoveTrash(const std::string &folder) {
  char path[PATH_MAX];
  if (TEBOShareTmpPathGet(folder.c_str(), path, sizeof path) < 0) return;
  const Fd tmp = Open(path, O_RDONLY | O_DIRECTORY | O_NOFOLLOW);
  for (const FolderEntry &entry : ListFolder(tmp.Get()).value_or(std::vector<FolderEntry>()))
    if (entry.name.starts_with(kLeaving)) RemoveTree(tmp.Get(), entry.name);
}

// The folder has left its name: its copy gets the rest, and takes its place.
int GiveUp(const std::string &folder, Leaving leaving, const std::string &copy, Rest last) {
  last.isLast = true;
  if (!last.mode) last.mode = leaving.mode;
  if (!leaving.carried) {
    chmod(leaving.path.c_str(), 0);  // nor can processes that have it open make files there
    if (!EndClients(folder, leaving.path) || !CarryRest(leaving.path, copy, last) ||
        !NoteCarried(&leaving, last.clock->Since()))
      return GiveNameBack(leaving, folder), FAIL(kErrCopy, "%s stays: its copy is not whole", folder.c_str());
    last.others.emplace();
  } else {
    last.clock = leaving.carried;
    last.others = CopyClock::From(0);  // a killed process may have let them in, nobody knows when
  }
  OpenCopy(leaving.path, copy, last);
  RemoveCopied(leaving.path, leaving.mode, folder, copy, last);
  const KeepRecord keep;
  RemoveTrash(folder);
  return 0;
}

}  // namespace

void PutBack(const std::string &aside, const std::string &path) {
  const KeepRecord keep;
  std::string other;
  int result;
  while ((result = RenameToNew(AT_FDCWD, aside, AT_FDCWD, path)) != 0 && errno == EEXIST &&
         MakeWay(path, aside, &other) == 0) {
  }
  if (result == 0)
    TEBOEARename(aside.c_str(), path.c_str(), -1, &kNoIndex);
  else
    LOG(LOG_ERR, "%s is in %s now, errno=%m", path.c_str(), aside.c_str());
  ForgetUsedExports();  // NFS clients were refused meanwhile
}

void RemoveCopied(const std::string &folder, mode_t mode, const std::string &place, const std::string &copy,
                  const Rest &rest) {
  const KeepRecord keep;
  const std::string late = folder + kLate;
  Rest last = rest;
  last.clock->StopNoting();  // the copy is in use
  if (TakeApart(folder, late, copy, mode, *last.clock))
    TEBOEARemove(folder.c_str(), -1, nullptr);
  else
    Show(folder, mode, place);
  if (!IsFolder(late)) return;
  if (EndClients(late, late) && CarryRest(late, copy, last) && RemoveTree(late) == 0)
    TEBOEARemove(late.c_str(), -1, &kNoIndex);
  else
    Show(late, mode, place);
}

int Retire(const std::string &folder, const std::string &copy, const Rest &rest) {
  struct stat status, target;
  if (lstat(folder.c_str(), &status) != 0 && errno == ENOENT)
    return OpenCopy(folder, copy, rest), 0;  // the copy is all there is
  if (stat(copy.c_str(), &target) != 0) return FAIL(kErrCopy, "%s stays: there is no copy, errno=%m", folder.c_str());
  if (JudgeMounts(folder) < 0) return -1;
  const mode_t mode = status.st_mode & 07777;
  const Leaving leaving = {LeavingPrefix(folder) + Format("%llu.%o", InodeOf(target), mode), InodeOf(target), mode};
  if (RenameToNew(AT_FDCWD, folder, AT_FDCWD, leaving.path) != 0) {
    LOG(LOG_ERR, "Failed to rename %s to %s, errno=%m", folder.c_str(), leaving.path.c_str());
    Rest last = rest;
    last.isLast = true;
    if (!EndClients(folder, folder) || !CarryRest(folder, copy, last))
      return FAIL(kErrCopy, "%s stays: its copy is not whole", folder.c_str());
    return OpenCopy(folder, copy, last), 0;
  }
  TEBOEARename(folder.c_str(), leaving.path.c_str(), -1, &kNoIndex);
  return GiveUp(folder, leaving, copy, rest);
}

std::optional<int> FinishRetiring(const std::string &folder, const std::string &copy, const Rest &rest) {
  const auto leaving = FindLeaving(folder);
  struct stat status;
  if (!leaving) return std::nullopt;
  if (stat(copy.c_str(), &status) == 0 && InodeOf(status) == leaving->copy) return GiveUp(folder, *leaving, copy, rest);
  if (!leaving->carried) return GiveNameBack(*leaving, folder), std::nullopt;
  // It may be half deleted, and its copy, which is elsewhere, has changed.
  for (const char *part : {"", kLate}) Show(leaving->path + part, leaving->mode, folder);
  return std::nullopt;
}
