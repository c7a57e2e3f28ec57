#include "common/common.h"

#include "common/take_apart.h"

#include <linux/btrfs.h>
#include <linux/btrfs_tree.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <tebosdk/copy.h>
#include <tebosdk/fs.h>

#include <map>
#include <unordered_set>

#include "common/carry_rest.h"
#include "common/closed_copy.h"
#include "common/draft.h"
#include "common/keep_writers_out.h"
#include "common/move_place.h"
#include "common/tree.h"

namespace {

// A folder that is being emptied lets no user in. Nobody else gives one such modes: they tell the next process, should this one be
// killed, whether it was moved here.
constexpr mode_t kEmptied = S_ISVTX, kEmptiedNewcomer = S_ISVTX | S_ISUID;

class Removal {
 public:
  Removal(const std::string &above, const std::string &late, const std::string &copy, mode_t mode,
          const CopyClock &copied)
      : way_(Open(above.c_str(), O_RDONLY | O_DIRECTORY)), late_(late), copy_(copy), mode_(mode), copied_(copied) {
    if (way_) type_ = TEBOGetFSTypeByFd(way_.Folder());
  }

  // False when something stays.
  bool Run(const std::string &name) {
    if (!way_ || !Enter(name)) return way_ && errno == ENOENT;
    for (;;) {
      copied_.Look();
      if (auto &folders = levels_.back().folders; !folders.empty()) {
        const std::string below = std::move(folders.back());
        folders.pop_back();
        if (!Enter(below) && errno != ENOENT) levels_.back().isStuck = true;
        continue;
      }
      Empty();
      const Level done = std::move(levels_.back());
      levels_.pop_back();
      if (!way_.Leave()) return false;  // somebody has moved it elsewhere
      bool isGone = !done.isStuck && Unlink(done.name, AT_REMOVEDIR);
      if (!isGone && !done.isStuck && errno == ENOTEMPTY) {
        if (EnterAgain(done)) continue;
        isGone = errno == ENOENT;
      }
      if (!isGone) LetUsersIn(done);
      if (levels_.empty()) return isGone;
      if (!isGone) levels_.back().isStuck = true;
    }
  }

 private:
  struct Level {
    std::string name;
    mode_t mode;
    bool isNew;    // made since the copy
    bool isMoved;  // perhaps from elsewhere, since then: what it holds may be older than the copy, and not in it
    std::vector<FolderEntry> files = {};
    std::vector<std::string> folders = {};           // still to go, the last one next
    std::unordered_set<std::string> described = {};  // files whose metadata has changed since the copy
    int round = 0;                                   // how often somebody has made more when all had gone
    bool hasLate = false, isStuck = false;
  };

  bool Enter(const std::string &name) {
    if (!way_.Enter(name)) return false;
    struct statx status {};
    auto entries = way_.IsOnMountOfTop() ? ListFolder(way_.Folder()) : (errno = EBUSY, std::nullopt);
    if (!entries || statx(way_.Folder(), "", AT_EMPTY_PATH, STATX_BASIC_STATS | STATX_BTIME, &status) != 0) {
      const int saved = errno;
      return way_.Leave(), errno = saved, false;
    }
    if (type_ == FS_BTRFS && status.stx_ino == BTRFS_FIRST_FREE_OBJECTID) MakeWritable(name);
    const bool isTop = levels_.empty();
    Level level{name, isTop ? mode_ : status.stx_mode, status.stx_mask & STATX_BTIME && IsNew(status.stx_btime),
                !isTop && (levels_.back().isMoved || MayHaveMoved(name, status))};
    for (FolderEntry &entry : *entries)
      if (entry.type != DT_DIR)
        level.files.push_back(std::move(entry));
      else if (entry.name != "@eaDir")
        level.folders.push_back(std::move(entry.name));
    levels_.push_back(std::move(level));
    return true;
  }

  // A read-only snapshot can't be emptied. One that has come since the copy stays: its times are those of what it was made from.
  void MakeWritable(const std::string &subvolume) const {
    uint64_t flags = 0;
    if (IsInCopy(subvolume, O_DIRECTORY)) ioctl(way_.Folder(), BTRFS_IOC_SUBVOL_SETFLAGS, &flags);
  }

  bool IsNew(const statx_timestamp &time) const {
    return copied_.IsNew({time.tv_sec, static_cast<long>(time.tv_nsec)});
  }

  bool MayHaveMoved(const std::string &name, const struct statx &status) const {
    const mode_t mode = status.stx_mode & 07777;
    if (mode == kEmptied || mode == kEmptiedNewcomer) return mode == kEmptiedNewcomer;
    return IsNew(status.stx_ctime) && (!IsNew(status.stx_mtime) || !IsInCopy(name, O_DIRECTORY));
  }

  void LetUsersIn(const Level &level) const {
    const Fd folder(openat(way_.Folder(), level.name.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    if (folder) fchmod(folder.Get(), level.mode & 0777 ? level.mode : S_IRWXU);
  }

  // Whether the copy has something by a name in the folder that it stands in.
  bool IsInCopy(const std::string &name, int type = 0) const {
    constexpr int kNoLink = O_PATH | O_NOFOLLOW | O_CLOEXEC;
    Fd folder = Open(copy_.c_str(), O_PATH | O_DIRECTORY);
    for (size_t i = 1; folder && i < levels_.size(); i++)
      folder = Fd(openat(folder.Get(), levels_[i].name.c_str(), kNoLink | O_DIRECTORY));
    return folder && Fd(openat(folder.Get(), name.c_str(), kNoLink | type));
  }

  // Somebody has made more in a folder that was empty: only a program of root's can, and it may win that race some times.
  bool EnterAgain(const Level &old) {
    constexpr int kRounds = 1000;
    if (old.round == kRounds || !Enter(old.name)) return false;
    levels_.back().mode = old.mode;
    levels_.back().round = old.round + 1;
    return true;
  }

  // Takes what else is in the folder that it stands in.
  void Empty() {
    Level &level = levels_.back();
    if (level.isNew || level.isMoved) MakeLate(&level);  // before it is closed: nobody can tell its mode after a kill
    fchmod(way_.Folder(), level.isMoved ? kEmptiedNewcomer : kEmptied);
    level.described = FindDescribed();
    for (const FolderEntry &entry : level.files)
      if (!Take(level, entry)) level.isStuck = true;
    if (level.hasLate) MakeLate(&level);
    if (RemoveTree(way_.Folder(), "@eaDir") < 0) level.isStuck = true;
  }

  // By metadata such as "photo@TeboResource" or a folder "photo".
  std::unordered_set<std::string> FindDescribed() const {
    std::unordered_set<std::string> found;
    const Fd metadata = OpenBelow(way_.Folder(), "@eaDir");
    const auto entries = metadata ? ListFolder(metadata.Get()) : std::nullopt;
    for (const FolderEntry &entry : entries.value_or(std::vector<FolderEntry>())) {
      struct stat status;
      if (fstatat(metadata.Get(), entry.name.c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0 &&
          (copied_.IsNew(status.st_ctim) ||
           (S_ISDIR(status.st_mode) && HasNewMetadata(metadata.Get(), entry.name, copied_))))
        found.insert({entry.name, entry.name.substr(0, entry.name.rfind('@'))});
    }
    return found;
  }

  // The folder for what is late in this one, with its rights, unless a process that was killed has closed it.
  void MakeLate(Level *level) {
    const Fd late = LateFolder();
    if (!late) level->isStuck = true;
    if (late && level->mode & 0777) CopyRights(way_.Folder(), late.Get(), level->mode, true);
  }

  bool Take(const Level &level, const FolderEntry &entry) {
    const auto unwritten = entry.type == DT_REG ? KeepWritersOut(way_.Folder(), entry.name.c_str(), type_) : Fd();
    struct stat status;
    if (fstatat(way_.Folder(), entry.name.c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0) return errno == ENOENT;
    const auto changed = [&status] { return Nanoseconds(status.st_ctim.tv_sec, status.st_ctim.tv_nsec); };
    const std::pair id(status.st_dev, status.st_ino);  // a snapshot has the numbers of what it was made from
    const auto twin = twins_.find(id);
    const bool isNew = copied_.IsNew(status.st_ctim) && (twin == twins_.end() || twin->second != changed());
    if (!unwritten || level.isMoved || level.round > 0 || isNew || level.described.contains(entry.name))
      return PutAside(level, entry.name);
    if (status.st_nlink == 1) {
      twins_.erase(id);  // the next file may get its number
      return Unlink(entry.name, 0);
    }
    const Fd file(openat(way_.Folder(), entry.name.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
    if (!Unlink(entry.name, 0)) return false;
    if (file && fstat(file.Get(), &status) == 0) twins_[id] = changed();
    return true;
  }

  bool Unlink(const std::string &name, int flags) const {
    return unlinkat(way_.Folder(), name.c_str(), flags) == 0 || errno == ENOENT;
  }

  // With what belongs to it. A log to which somebody adds a line once it is gone is another one, and takes no place of the whole.
  bool PutAside(const Level &level, const std::string &name) {
    const Fd late = LateFolder();
    if (!late) return false;
    const std::string from = Reach(way_.Folder(), name);
    std::string to = Reach(late.Get(), name);
    const bool isAnother = level.round > 0 && IsInCopy(name);
    int result = isAnother ? -1 : RenameToNew(AT_FDCWD, from, AT_FDCWD, to);
    if (isAnother || (result != 0 && errno == EEXIST)) {
      char free[PATH_MAX];
      if (Default_GenerateNewName(to.c_str(), free, sizeof free) < 0) return false;
      result = RenameToNew(AT_FDCWD, from, AT_FDCWD, to = free);
    }
    if (result != 0) return errno == EXDEV ? CopyAside(from, to) : errno == ENOENT;
    TEBOEARename(from.c_str(), to.c_str(), -1, &kNoIndex);
    return true;
  }

  // Nothing can be renamed from a subvolume into another one.
  static bool CopyAside(const std::string &from, const std::string &to) {
    constexpr TEBOCopyArgs kMove = {.overwrite = -1, .move = 1, .keepOwner = 1, .copyACL = 1, .eaMode = 1};
    struct stat status;
    if (lstat(from.c_str(), &status) != 0) return errno == ENOENT;
    if (S_ISREG(status.st_mode)) return TEBOFileCopy(from.c_str(), to.c_str(), &kMove) == 0;
    return MakeLike(AT_FDCWD, from.c_str(), status, AT_FDCWD, to.c_str()) == 0 &&
           lchown(to.c_str(), status.st_uid, status.st_gid) == 0 && unlink(from.c_str()) == 0;
  }

  // Where what is late in the folder that it stands in goes.
  Fd LateFolder() {
    mkdir(late_.c_str(), 0700);
    Fd folder = Open(late_.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW);
    for (size_t i = 1; folder && i < levels_.size(); i++) {
      mkdirat(folder.Get(), levels_[i].name.c_str(), 0700);
      folder = Fd(openat(folder.Get(), levels_[i].name.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    }
    if (folder)
      for (Level &level : levels_) level.hasLate = true;
    return folder;
  }

  Descent way_;
  int type_ = -1;
  std::vector<Level> levels_;
  // Files of which a name is gone, and when: that alone has made their time new.
  std::map<std::pair<dev_t, ino_t>, int64_t> twins_;
  std::string late_, copy_;
  mode_t mode_;
  CopyClock copied_;
};

}  // namespace

bool TakeApart(const std::string &folder, const std::string &late, const std::string &copy, mode_t mode,
               const CopyClock &copied) {
  const size_t name = folder.rfind('/') + 1;
  return Removal(folder.substr(0, name), late, copy, mode, copied).Run(folder.substr(name));
}
