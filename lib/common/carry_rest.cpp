#include "common/common.h"

#include "common/carry_rest.h"

#include <tebosdk/copy.h>
#include <tebosdk/ea.h>
#include <tebosdk/fs.h>
#include <tebosdk/share.h>

#include "common/draft.h"
#include "common/move_place.h"
#include "common/tree.h"

namespace {

// The copy has the file's time, cut to the units of its file system: two seconds are the coarsest.
bool HasSameTime(const timespec &file, const timespec &copy) {
  if (copy.tv_nsec == 0) return copy.tv_sec == file.tv_sec || copy.tv_sec == (file.tv_sec & ~time_t{1});
  return copy.tv_sec == file.tv_sec && copy.tv_nsec <= file.tv_nsec && copy.tv_nsec >= file.tv_nsec / 1000 * 1000;
}

bool HasSameContent(int folder, const char *name, const struct stat &file, const struct stat &copy) {
  if (S_ISREG(file.st_mode)) return file.st_size == copy.st_size && HasSameTime(file.st_mtim, copy.st_mtim);
  struct stat now;  // a link's length is that of its text
  return !S_ISLNK(file.st_mode) ||
         (fstatat(folder, name, &now, AT_SYMLINK_NOFOLLOW) == 0 && now.st_size == copy.st_size);
}

class Comparison {
 public:
  Comparison(const std::string &folder, const std::string &copy, bool renews)
      : from_(Open(folder.c_str(), O_RDONLY | O_DIRECTORY)),
        to_(Open(copy.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW)),
        path_(folder),
        sourceType_(from_ ? TEBOGetFSTypeByFd(from_.Folder()) : -1),
        renews_(renews),
        toFat_(to_ && TEBOGetFSTypeByFd(to_.Folder()) == FS_VFAT) {}

  // False: something of the folder is not in the copy, or is another there.
  bool Run() {
    if (!from_ || !to_) return Missing(".");
    std::vector<std::vector<FolderEntry>> left;
    const auto enter = [&] {
      auto entries = ListFolder(from_.Folder());
      if (entries) left.push_back(std::move(*entries));
      return static_cast<bool>(entries);
    };
    if (!enter()) return Missing(".");
    while (!left.empty()) {
      if (left.back().empty()) {
        left.pop_back();
        if (!left.empty() && (!from_.Leave() || !to_.Leave())) return Missing("..");
        continue;
      }
      const FolderEntry entry = std::move(left.back().back());
      left.back().pop_back();
      if (IsMetadata(entry.name)) continue;
      const std::string name = CopiedName(entry.name);
      if (!Carry(entry, name)) return Missing(entry.name);
      if (entry.type == DT_DIR && (!from_.Enter(entry.name) || !to_.Enter(name) || !enter()))
        return Missing(entry.name);
    }
    return syncfs(to_.Top()) == 0 || Missing(".");
  }

 private:
  // What went with the files that it belongs to.
  bool IsMetadata(const std::string &name) const {
    return name == "@eaDir" || (name.starts_with("._") && (sourceType_ == FS_VFAT || sourceType_ == FS_NTFS));
  }

  std::string CopiedName(const std::string &name) const {
    char safe[PATH_MAX];
    return toFat_ && TEBOStrReplaceFATReservedChar(name.c_str(), safe, sizeof safe) == 0 ? safe : name;
  }

  // Whether an entry is in the copy, perhaps only now.
  bool Carry(const FolderEntry &entry, const std::string &name) {
    struct stat file, copy;
    if (fstatat(from_.Folder(), entry.name.c_str(), &file, AT_SYMLINK_NOFOLLOW) != 0) return false;
    const bool exists = fstatat(to_.Folder(), name.c_str(), &copy, AT_SYMLINK_NOFOLLOW) == 0;
    const bool leftOut = name.starts_with("._") || TEBOEAIsHiddenDir(name.c_str()) == 1;
    if (!exists && (errno != ENOENT || (!renews_ && !leftOut))) return false;
    const auto isSame = [&] {
      return (file.st_mode & S_IFMT) == (copy.st_mode & S_IFMT) &&
             HasSameContent(from_.Folder(), entry.name.c_str(), file, copy);
    };
    if (exists && (!renews_ || isSame())) return isSame();
    constexpr TEBOCopyArgs kAll = {.overwrite = 1, .stopOnError = 1, .keepOwner = 1, .copyACL = 1};
    const auto reach = [](int folder, const std::string &each) {
      return Format("/proc/self/fd/%d/%s", folder, each.c_str());
    };
    const std::string source = reach(from_.Folder(), entry.name), target = reach(to_.Folder(), name);
    const int result = S_ISDIR(file.st_mode) ? TEBOFileCopyDirectory(source.c_str(), target.c_str(), &kAll)
                                             : TEBOFileCopy(source.c_str(), target.c_str(), &kAll);
    // A client may have gone on writing to it meanwhile.
    return result >= 0 && fstatat(to_.Folder(), name.c_str(), &copy, AT_SYMLINK_NOFOLLOW) == 0;
  }

  bool Missing(const std::string &name) const {
    LOG(LOG_ERR, "%s is not whole in its new place: %s, %m", path_.c_str(), name.c_str());
    return false;
  }

  Descent from_, to_;
  std::string path_;
  int sourceType_;
  bool renews_, toFat_;
};

constexpr TEBO_EA_INDEX kNoIndex = {};
constexpr char kLeaving[] = "@leaving_";

// A folder that has left its name, out of its clients' way, until its copy has all that it holds. Its new name stands beside the
// old one, where only root makes any and no share can have it, and tells the inode of the copy and the folder's mode.
struct Leaving {
  std::string path;
  unsigned long long copy;
  mode_t mode;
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
    int end = 0;
    if (found.path.starts_with(prefix) &&
        sscanf(found.path.c_str() + prefix.size(), "%llu.%o%n", &found.copy, &found.mode, &end) == 2 &&
        prefix.size() + static_cast<size_t>(end) == found.path.size())
      return found;
  }
  return std::nullopt;
}

void GiveNameBack(const Leaving &leaving, const std::string &folder) {
  const KeepRecord keep;
  chmod(leaving.path.c_str(), leaving.mode);
  PutBack(leaving.path, folder);
}

}  // namespace

bool CarryRest(const std::string &folder, const std::string &copy, bool renews) {
  return Comparison(folder, copy, renews).Run();
}

void PutBack(const std::string &aside, const std::string &path) {
  const KeepRecord keep;
  if (RenameToNew(AT_FDCWD, aside, AT_FDCWD, path) == 0)
    TEBOEARename(aside.c_str(), path.c_str(), -1, &kNoIndex);
  else
    LOG(LOG_ERR, "%s is in %s now, errno=%m", path.c_str(), aside.c_str());
}

int Retire(const std::string &folder, const std::string &copy) {
  struct stat status, target;
  const bool isMissing = lstat(folder.c_str(), &status) != 0 && errno == ENOENT;
  if (isMissing && !IsRetiring(folder, copy)) return FinishCopy(copy), 0;  // the copy is all there is
  auto leaving = FindLeaving(folder);                                      // left by a process that was killed
  if (!isMissing) {
    if (stat(copy.c_str(), &target) != 0) return FAIL(kErrCopy, "%s stays: there is no copy, errno=%m", folder.c_str());
    leaving = Leaving{LeavingPrefix(folder) + Format("%llu.%o", InodeOf(target), status.st_mode & 07777),
                      InodeOf(target), status.st_mode & 07777};
    if (RenameToNew(AT_FDCWD, folder, AT_FDCWD, leaving->path) != 0) {
      LOG(LOG_ERR, "Failed to rename %s to %s, errno=%m", folder.c_str(), leaving->path.c_str());
      return CarryRest(folder, copy, true) ? FinishCopy(copy), 0 : -1;
    }
    TEBOEARename(folder.c_str(), leaving->path.c_str(), -1, &kNoIndex);
  }
  chmod(leaving->path.c_str(), 0);  // nor can processes that have it open make files there
  if (!CarryRest(leaving->path, copy, true))
    return GiveNameBack(*leaving, folder), FAIL(kErrCopy, "%s stays: its copy is not whole", folder.c_str());
  FinishCopy(copy);
  // What is half deleted must never come back. It may also be what a process left that was killed while it deleted.
  const KeepRecord keep;
  char trash[PATH_MAX];
  if (TEBOShareMove2Tmp(leaving->path.c_str(), trash, sizeof trash) < 0) return 0;
  const Fd tmp = Open(std::string(trash, strrchr(trash, '/')).c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW);
  for (const FolderEntry &entry : ListFolder(tmp.Get()).value_or(std::vector<FolderEntry>()))
    if (entry.name.starts_with(kLeaving)) RemoveTree(tmp.Get(), entry.name);
  TEBOEARemove(trash, -1, nullptr);
  return 0;
}

bool IsRetiring(const std::string &folder, const std::string &copy) {
  struct stat status;
  const auto leaving = FindLeaving(folder);
  return leaving && stat(copy.c_str(), &status) == 0 && InodeOf(status) == leaving->copy;
}

void TakeBack(const std::string &folder) {
  if (const auto leaving = FindLeaving(folder)) GiveNameBack(*leaving, folder);
}
