#include "common/common.h"

#include "common/carry_rest.h"

#include <linux/limits.h>
#include <tebosdk/copy.h>
#include <tebosdk/ea.h>
#include <tebosdk/fs.h>
#include <tebosdk/share.h>
#include <tebosdk/steps/copy.h>

#include <map>
#include <unordered_set>

#include "common/closed_copy.h"
#include "common/copied_time.h"
#include "common/draft.h"
#include "common/folders.h"
#include "common/foreign_disk.h"
#include "common/move_place.h"
#include "common/tell_indexes.h"
#include "common/tree.h"

namespace {

bool LooksAlike(const struct stat &file, const struct stat &copy) {
  if ((file.st_mode & S_IFMT) != (copy.st_mode & S_IFMT)) return false;
  if (S_ISLNK(file.st_mode)) return file.st_size == copy.st_size;  // the length of its text
  return !S_ISREG(file.st_mode) || (file.st_size == copy.st_size && HasSameTime(file.st_mtim, copy.st_mtim));
}

int64_t MadeAt(const std::string &folder) {  // 0 where its file system doesn't know: all may have changed since
  struct statx status {};
  if (statx(AT_FDCWD, folder.c_str(), 0, STATX_BTIME, &status) != 0 || !(status.stx_mask & STATX_BTIME)) return 0;
  return Nanoseconds(status.stx_btime.tv_sec, status.stx_btime.tv_nsec);
}

// Goes through a folder and its copy side by side: each entry is there already, or comes there now.
class Comparison {
 public:
  // Without `rest` nothing has changed since the copy: only what copies leave out may be missing.
  Comparison(const std::string &folder, const std::string &copy, Rest *rest)
      : from_(Open(folder.c_str(), O_RDONLY | O_DIRECTORY)),
        to_(Open(copy.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW)),
        path_(folder),
        sourceType_(from_ ? TEBOGetFSTypeByFd(from_.Folder()) : -1),
        targetType_(to_ ? TEBOGetFSTypeByFd(to_.Folder()) : -1),
        rest_(rest),
        isClosed_(rest && IsClosed(copy)) {
    if (rest && rest->others) rest->others->Look();
    if (!rest || !rest->options) return;
    const TEBOCopyArgs &asked = *rest->options;
    options_ = {.overwrite = -1,
                .keepOwner = asked.keepOwner,
                .copyACL = asked.copyACL,
                .uid = asked.uid,
                .gid = asked.gid,
                .eaMode = asked.eaMode};
  }

  // False: something of the folder is not in the copy, or is another there.
  bool Run() {
    if (!from_ || !to_ || !Begin("", false)) return Missing(".");
    while (!levels_.empty()) {
      if (rest_) rest_->clock->Look();
      Level &level = levels_.back();
      if (level.left.empty()) {
        if (!End()) return false;
        continue;
      }
      const FolderEntry entry = std::move(level.left.back());
      level.left.pop_back();
      if (IsMetadata(entry.name) || IsLeftBehind(entry)) continue;
      std::string name = CopiedName(entry.name);
      bool isNew = level.isNew;
      const bool isFolder = entry.type == DT_DIR;
      if (!Carry(entry.name, &name, &isNew) || (isFolder && !from_.Enter(entry.name))) {
        if (rest_ && IsGone(entry.name)) continue;  // a later look removes what is left of it
        return Missing(entry.name);
      }
      if (targetType_ == FS_VFAT || targetType_ == FS_UNKNOWN /* as exFAT */) level.carried.push_back(name);
      if (isFolder && (!to_.Enter(name) || !Begin(name, isNew))) return Missing(entry.name);
    }
    return syncfs(to_.Top()) == 0 || Missing(".");
  }

 private:
  struct Level {
    std::string name;  // in the copy
    std::vector<FolderEntry> left;
    bool isNew;                             // made just now: what it holds is still to be copied
    bool hasNewMetadata;                    // of something in it
    bool hasNewNames;                       // something came to it, left it or was renamed there
    std::vector<std::string> carried = {};  // names in a copy on FAT, where some may be one
  };

  // Begins with the entries of the folder that it stands in.
  bool Begin(const std::string &name, bool isNew) {
    auto entries = ListFolder(from_.Folder());
    struct stat status;
    if (!entries || fstat(from_.Folder(), &status) != 0) return false;
    if (rest_ && !isNew && HasChanged(status)) {
      if (isClosed_ && !RemoveOthers(*entries)) return false;
      if (!levels_.empty() && MayHaveRights())
        CopyRights(from_.Folder(), to_.Folder(), status.st_mode, options_.keepOwner == 1);
    }
    if (rest_ && rest_->isLast && !levels_.empty()) FinishCopy(Reach(to_.Folder(), "."));
    levels_.push_back({name, std::move(*entries), isNew,
                       rest_ && HasNewMetadata(from_.Folder(), "@eaDir", *rest_->clock),
                       rest_ && rest_->clock->IsNew(status.st_mtim)});
    return true;
  }

  bool End() {
    const Level &level = levels_.back();
    if (HasLostNames(level)) return errno = EEXIST, Missing(level.carried.front());
    if (level.isNew || isClosed_) CopyTimes();
    levels_.pop_back();
    return levels_.empty() || (from_.Leave() && to_.Leave()) || Missing("..");
  }

  // Whether the folder of the copy gets the rights that its folder has now: not where it was there before, or others have changed it.
  bool MayHaveRights() const {
    struct stat status;
    if (rest_->others && (fstat(to_.Folder(), &status) != 0 || rest_->others->IsNew(status.st_ctim))) return false;
    return IsOurs(Reach(to_.Folder(), "."));
  }

  // Whether this copy has made a folder there.
  bool IsOurs(const std::string &folder) const { return isClosed_ || MadeAt(folder) >= rest_->clock->Begun(); }

  bool HasChanged(const struct stat &file) const { return rest_->clock->IsNew(file.st_ctim); }

  // Whether a folder has been renamed since: the copy by its name is that of another one then, whose files may look just like its
  // own, as those of yesterday's backup do. Where a copy has no mark of its folder, that may be all that has changed.
  bool MayBeAnother(const struct stat &file, const std::string &entry, const std::string &name) const {
    if (!rest_ || !S_ISDIR(file.st_mode)) return false;
    const std::string copy = Reach(to_.Folder(), name);
    if (isClosed_ && HasCopyMark(copy)) return !IsUnfinishedCopy(copy, Reach(from_.Folder(), entry));
    return levels_.back().hasNewNames && HasChanged(file) && !rest_->clock->IsNew(file.st_mtim) && IsOurs(copy);
  }

  bool IsGone(const std::string &name) const {
    struct stat status;
    return fstatat(from_.Folder(), name.c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0 && errno == ENOENT;
  }

  // What went with the files that it belongs to.
  bool IsMetadata(const std::string &name) const {
    return name == "@eaDir" || (name.starts_with("._") && (sourceType_ == FS_VFAT || sourceType_ == FS_NTFS));
  }

  // What folder copies leave out.
  static bool IsLeftOut(const std::string &name) {
    return name.starts_with("._") || TEBOEAIsHiddenDir(name.c_str()) == 1;
  }

  // A device that opens nothing on the disk where it is must open nothing in the new place.
  bool IsLeftBehind(const FolderEntry &entry) const {
    struct stat file;
    if ((entry.type != DT_BLK && entry.type != DT_CHR) ||
        fstatat(from_.Folder(), entry.name.c_str(), &file, AT_SYMLINK_NOFOLLOW) != 0 ||
        !IsDeadDevice(from_.Folder(), file))
      return false;
    LOG(LOG_WARNING, "%s: %s is left out: its disk is mounted without devices", path_.c_str(), entry.name.c_str());
    return true;
  }

  static bool HasMetadata(const std::string &file) {
    char path[PATH_MAX];
    const char *name = file.c_str();
    const auto isThere = [&](int result) { return result == 0 && TLIBCFileExist(path); };
    return isThere(TEBOEAPathNoADFS(EA_LAYOUT_FILE, name, EA_RESOURCE, path, sizeof path)) ||
           isThere(TEBOEAPathNoADFS(EA_LAYOUT_FILE, name, EA_STREAM, path, sizeof path)) ||
           isThere(TEBOEADirPath(EA_LAYOUT_FOLDER, name, path, sizeof path));
  }

  // In a copy that others use already, a file may have got its first, or have been there before without any.
  bool NeedsMetadata(const std::string &entry, const std::string &name) const {
    const bool mayBeMissing = rest_ ? levels_.back().hasNewMetadata : !HasMetadata(Reach(to_.Folder(), name));
    return mayBeMissing && (isClosed_ || HasMetadata(Reach(from_.Folder(), entry)));
  }

  bool CarryMetadata(const std::string &entry, const std::string &name) const {
    const std::string source = Reach(from_.Folder(), entry), target = Reach(to_.Folder(), name);
    if (isClosed_) TEBOEARemove(target.c_str(), targetType_, &kNoIndex);
    return TEBOCopyWholeMetadata(source.c_str(), target.c_str(), sourceType_, targetType_) == 0;
  }

  std::string CopiedName(const std::string &name) const {
    char safe[PATH_MAX];
    const bool isOther =
        targetType_ == FS_VFAT && TEBOStrReplaceFATReservedChar(("/" + name).c_str(), safe, sizeof safe) == 0;
    return isOther ? safe + 1 : name;
  }

  // Whether FAT takes some names for one: of what they stand for, only the last has arrived.
  bool HasLostNames(const Level &level) const {
    if (level.carried.empty()) return false;
    std::unordered_set<std::string> listed, found;
    for (const FolderEntry &entry : ListFolder(to_.Folder()).value_or(std::vector<FolderEntry>()))
      listed.insert(entry.name);
    return std::any_of(level.carried.begin(), level.carried.end(), [&](const std::string &name) {
      const std::string own = listed.contains(name) ? name : NameInFolder(to_.Folder(), name);
      return !own.empty() && !found.insert(own).second;
    });
  }

  // What is in the copy alone was in the folder when it was copied.
  bool RemoveOthers(const std::vector<FolderEntry> &entries) const {
    std::unordered_set<std::string> names = {"@eaDir"};
    for (const FolderEntry &entry : entries) names.insert(CopiedName(entry.name));
    const auto copied = ListFolder(to_.Folder());
    return copied && std::all_of(copied->begin(), copied->end(), [&](const FolderEntry &entry) {
             return names.contains(entry.name) || Remove(entry.name);
           });
  }

  bool Remove(const std::string &name) const {
    if (RemoveTree(to_.Folder(), name) < 0) return false;
    TEBOEARemove(Reach(to_.Folder(), name).c_str(), targetType_, &kNoIndex);
    return true;
  }

  // Whether others have changed it since they use the copy. A folder isn't replaced by a file: what they change in it doesn't tell.
  bool IsTheirs(const struct stat &file, const struct stat &copy) const {
    return rest_ && rest_->others &&
           (S_ISDIR(copy.st_mode) ? !S_ISDIR(file.st_mode) : rest_->others->IsNew(copy.st_ctim));
  }

  // Whether an entry is in the copy, with what belongs to it, perhaps only now: then it is new there. Where its name is another's, it
  // gets one of its own.
  bool Carry(const std::string &entry, std::string *name, bool *isNew) {
    struct stat file, copy;
    if (fstatat(from_.Folder(), entry.c_str(), &file, AT_SYMLINK_NOFOLLOW) != 0) return false;
    const bool exists = fstatat(to_.Folder(), name->c_str(), &copy, AT_SYMLINK_NOFOLLOW) == 0;
    if (!exists && (errno != ENOENT || !(rest_ || *isNew || IsLeftOut(*name)))) return false;
    const bool isSame = exists && LooksAlike(file, copy) && !MayBeAnother(file, entry, *name);
    if (exists && IsTheirs(file, copy)) {
      char free[PATH_MAX];
      if (isSame) return true;
      if (Default_GenerateNewName(Reach(to_.Folder(), *name).c_str(), free, sizeof free) < 0) return false;
      *name = BaseName(free);
    } else if (isSame && (!rest_ || S_ISDIR(file.st_mode) || !HasChanged(file))) {
      return !NeedsMetadata(entry, *name) || CarryMetadata(entry, *name);
    } else if (exists && (!rest_ || !Remove(*name))) {
      return false;
    }
    *isNew = true;
    return Copy(entry, file, *name);
  }

  // A file with several names is copied once, and its copy gets the others, too. What a folder holds has its turn next.
  bool Copy(const std::string &entry, const struct stat &file, const std::string &name) {
    const std::string source = Reach(from_.Folder(), entry), target = Reach(to_.Folder(), name);
    const bool isCopied = LinkToTwin(file, name) ? CarryMetadata(entry, name)
                                                 : TEBOCopyWholeEntry(source.c_str(), target.c_str(), &options_,
                                                                      sourceType_, targetType_) == 0;
    if (isCopied && rest_ && S_ISDIR(file.st_mode)) MarkCopy(target, source);
    if (isCopied && S_ISREG(file.st_mode) && file.st_nlink > 1) NoteTwin(file, name);
    return isCopied;
  }

  void NoteTwin(const struct stat &file, const std::string &name) {
    struct stat copy;
    if (fstatat(to_.Folder(), name.c_str(), &copy, AT_SYMLINK_NOFOLLOW) != 0) return;
    std::string folder;
    for (const Level &level : levels_) folder += level.name + '/';
    twins_[{file.st_dev, file.st_ino}] = {folder, name, copy.st_ino, Changed(copy)};
  }

  static int64_t Changed(const struct stat &file) { return Nanoseconds(file.st_ctim.tv_sec, file.st_ctim.tv_nsec); }

  // Where the copy is in use, clients may have put something else there.
  bool LinkToTwin(const struct stat &file, const std::string &name) const {
    const auto found = twins_.find({file.st_dev, file.st_ino});
    if (found == twins_.end()) return false;
    const Twin &twin = found->second;
    const Fd folder = OpenBelow(to_.Top(), twin.folder);
    const Fd copy(folder ? openat(folder.Get(), twin.name.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC) : -1);
    struct stat now;
    return copy && fstat(copy.Get(), &now) == 0 && now.st_ino == twin.inode && Changed(now) == twin.changed &&
           LinkOpenFile(copy.Get(), to_.Folder(), name.c_str()) == 0;
  }

  void CopyTimes() const {
    struct stat status;
    if (fstat(from_.Folder(), &status) != 0) return;
    const timespec times[] = {status.st_atim, status.st_mtim};
    futimens(to_.Folder(), times);
  }

  bool Missing(const std::string &name) const {
    LOG(LOG_ERR, "%s is not whole in its new place: %s, %m", path_.c_str(), name.c_str());
    return false;
  }

  struct Twin {
    std::string folder, name;
    ino_t inode;
    int64_t changed;
  };

  Descent from_, to_;
  std::string path_;
  int sourceType_, targetType_;
  Rest *rest_;
  bool isClosed_;  // nobody else gets into the copy
  TEBOCopyArgs options_ = {.overwrite = -1, .keepOwner = 1, .copyACL = 1};
  std::vector<Level> levels_;
  std::map<std::pair<dev_t, ino_t>, Twin> twins_;  // copies of files with several names, by their sources
};

}  // namespace

bool HasNewMetadata(int above, const std::string &name, const CopyClock &clock, int depth) {
  const Fd folder = OpenBelow(above, name.c_str());
  struct stat status;
  if (!folder) return depth > 0;
  if (depth > 3 || fstat(folder.Get(), &status) != 0 || clock.IsNew(status.st_ctim)) return true;
  const auto entries = ListFolder(folder.Get());
  return !entries || std::any_of(entries->begin(), entries->end(), [&](const FolderEntry &entry) {
    return fstatat(folder.Get(), entry.name.c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0 ||
           clock.IsNew(status.st_ctim) ||
           (S_ISDIR(status.st_mode) && HasNewMetadata(folder.Get(), entry.name, clock, depth + 1));
  });
}

bool IsWhole(const std::string &folder, const std::string &copy) { return Comparison(folder, copy, nullptr).Run(); }

bool CarryRest(const std::string &folder, const std::string &copy, Rest &rest) {
  if (!rest.clock) rest.clock = CopyClock::Of(copy);
  const int64_t begun = rest.clock->Look();
  const IndexesTogether together;
  if (!Comparison(folder, copy, &rest).Run()) return false;
  rest.clock->GoOnFrom(begun);
  return true;
}
