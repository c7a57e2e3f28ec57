#include "common/carry_rest.h"

#include "common/common.h"

#include <tebosdk/copy.h>
#include <tebosdk/ea.h>
#include <tebosdk/fs.h>
#include <tebosdk/share.h>

#include "common/draft.h"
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

}  // namespace

bool CarryRest(const std::string &folder, const std::string &copy, bool renews) {
  return Comparison(folder, copy, renews).Run();
}

void PutBack(const std::string &aside, const std::string &path) {
  const KeepRecord keep;
  constexpr TEBO_EA_INDEX kNone = {};
  if (RenameToNew(AT_FDCWD, aside, AT_FDCWD, path) == 0)
    TEBOEARename(aside.c_str(), path.c_str(), -1, &kNone);
  else
    LOG(LOG_ERR, "%s is in %s now, errno=%m", path.c_str(), aside.c_str());
}

int Retire(const std::string &folder, const std::string &copy) {
  struct stat status;
  if (lstat(folder.c_str(), &status) != 0 && errno == ENOENT) return 0;  // the copy is all there is
  char aside[PATH_MAX];
  if (TEBOShareMove2Tmp(folder.c_str(), aside, sizeof aside) < 0) {
    FAILED("Move %s to @tmp failed. teboerr=0x%04x", folder.c_str(), TLIBCErrGet());
    return CarryRest(folder, copy, true) ? 0 : -1;
  }
  chmod(aside, 0);  // nor can those make files there who have it open
  if (CarryRest(aside, copy, true)) {
    const KeepRecord keep;
    if (RemoveTree(aside) == 0) TEBOEARemove(aside, -1, nullptr);
    return 0;
  }
  chmod(aside, status.st_mode & 07777);
  return PutBack(aside, folder), FAIL(kErrCopy, "%s stays: its copy is not whole", folder.c_str());
}
