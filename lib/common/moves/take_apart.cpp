#include "common/common.h"

#include "common/moves/take_apart.h"

#include <linux/btrfs.h>
#include <linux/btrfs_tree.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <tebosdk/copy.h>
#include <tebosdk/fs.h>
#include <tebosdk/steps/copy.h>

#include <map>
#include <unordered_set>

#include "common/draft.h"
#include "common/moves/carry_rest.h"
#include "common/moves/closed_copy.h"
#include "common/moves/keep_writers_out.h"
#include "common/moves/move_place.h"
#include "common/tree.h"

namespace {

// A folder that is being emptied lets no user in. Nobody else gives one such modes: should this process be killed, they tell the next
// one whether it was a newcomer.
constexpr mode_t kEmptied = S_ISVTX, kEmptiedNewcomer = S_ISVTX | S_ISUID;

class Removal {
 public:
  Removal(const std::string &above, const std::string &late, const std::string &copy, const CopyClock &copied)
      : way_(Open(above.c_str(), O_RDONLY | O_DIRECTORY)), late_(late), copy_(copy), copied_(copied) {
    if (way_) type_ = TEBOGetFSTypeByFd(way_.Folder());
  }

  // False when something stays.
  bool Run(const std::string &name) {
    if (!way_) return false;
    levels_.push_back({.folders = {{.name = name}}});
    for (;;) {
      copied_.Look();
      Level &level = levels_.back();
      if (!level.folders.empty()) {
        Level next = std::move(level.folders.back());
        level.folders.pop_back();
        if (!Enter(std::move(next)) && errno != ENOENT) levels_.back().isStuck = true;
        continue;
      }
      if (levels_.size() == 1) return !level.isStuck;
      Empty();
      if (!Leave()) return false;
    }
  }

 private:
  struct Level {
    std::string name = {};
    mode_t mode = 0;          // before it is closed
    bool isNewcomer = false;  // made or moved there since the copy: what it holds may be older than that, and not in it
    int round = 0;            // how often somebody has made more there when all had gone
    std::vector<FolderEntry> files = {};
    std::vector<Level> folders = {};  // they go first, the last one next
    bool isStuck = false;             // something in it can't be removed
  };

  bool Enter(Level level) {
    if (!way_.Enter(level.name)) return false;
    struct statx status {};
    auto entries = way_.IsOnMountOfTop() ? ListFolder(way_.Folder()) : (errno = EBUSY, std::nullopt);
    if (!entries || statx(way_.Folder(), "", AT_EMPTY_PATH, STATX_BASIC_STATS, &status) != 0) {
      const int saved = errno;
      return way_.Leave(), errno = saved, false;
    }
    if (type_ == FS_BTRFS && status.stx_ino == BTRFS_FIRST_FREE_OBJECTID) MakeWritable(level.name);
    if (level.round == 0) {
      level.mode = status.stx_mode & 0777 ? status.stx_mode : S_IRWXU;  // a killed process may have closed it
      level.isNewcomer = levels_.size() > 1 && (levels_.back().isNewcomer || IsNewcomer(level.name, status));
    }
    for (FolderEntry &entry : *entries)
      if (entry.type != DT_DIR)
        level.files.push_back(std::move(entry));
      else if (entry.name != "@eaDir")
        level.folders.push_back({.name = std::move(entry.name)});
    levels_.push_back(std::move(level));
    return true;
  }

  // Removes the folder that it stands in, and goes on above it. False when somebody has moved it elsewhere.
  bool Leave() {
    Level level = std::move(levels_.back());
    levels_.pop_back();
    if (!way_.Leave()) return false;
    if (!level.isStuck && Unlink(level.name, AT_REMOVEDIR)) return true;
    // Somebody has made more there: only a program of root's can, and it may win that race some times.
    constexpr int kRounds = 1000;
    if (!level.isStuck && errno == ENOTEMPTY && ++level.round <= kRounds)
      return levels_.back().folders.push_back(std::move(level)), true;
    const Fd folder(openat(way_.Folder(), level.name.c_str(), kFolder));
    if (folder) fchmod(folder.Get(), level.mode);
    return levels_.back().isStuck = true;
  }

  // A read-only snapshot can't be emptied. One that has come since the copy stays: its times are those of what it was made from.
  void MakeWritable(const std::string &subvolume) const {
    uint64_t flags = 0;
    if (IsInCopy(subvolume, O_DIRECTORY)) ioctl(way_.Folder(), BTRFS_IOC_SUBVOL_SETFLAGS, &flags);
  }

  bool IsNewcomer(const std::string &name, const struct statx &status) const {
    const mode_t mode = status.stx_mode & 07777;
    if (mode == kEmptied || mode == kEmptiedNewcomer) return mode == kEmptiedNewcomer;
    const auto isNew = [&](const statx_timestamp &time) {
      return copied_.IsNew({time.tv_sec, static_cast<long>(time.tv_nsec)});
    };
    return isNew(status.stx_ctime) && (!isNew(status.stx_mtime) || !IsInCopy(name, O_DIRECTORY));
  }

  // The way from the top to the folder that it stands in.
  std::string Way() const {
    std::string way;
    for (size_t i = 2; i < levels_.size(); i++) way += levels_[i].name + '/';
    return way;
  }

  // Whether the copy has something by a name in the folder that it stands in.
  bool IsInCopy(const std::string &name, int type = 0) const {
    const Fd folder = OpenBelow(Open(copy_.c_str(), O_PATH | O_DIRECTORY).Get(), Way());
    return folder && Fd(openat(folder.Get(), name.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC | type));
  }

  // Takes what else is in the folder that it stands in.
  void Empty() {
    Level &level = levels_.back();
    if (level.isNewcomer && !LateFolder()) level.isStuck = true;  // it goes there also when it is empty
    fchmod(way_.Folder(), level.isNewcomer ? kEmptiedNewcomer : kEmptied);
    const auto described = FindDescribed();
    for (const FolderEntry &entry : std::exchange(level.files, {}))
      if (!Take(entry, described.contains(entry.name))) level.isStuck = true;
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
          (copied_.IsNew(status.st_ctim) || HasNewMetadata(metadata.Get(), entry.name, copied_)))
        found.insert({entry.name, entry.name.substr(0, entry.name.rfind('@'))});
    }
    return found;
  }

  // Removes a file that is in the copy as it is. Any other one goes aside.
  bool Take(const FolderEntry &entry, bool isDescribed) {
    const auto unwritten = entry.type == DT_REG ? KeepWritersOut(way_.Folder(), entry.name.c_str(), type_) : Fd();
    struct stat status;
    if (fstatat(way_.Folder(), entry.name.c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0) return errno == ENOENT;
    const auto changed = [&status] { return Nanoseconds(status.st_ctim.tv_sec, status.st_ctim.tv_nsec); };
    const std::pair id(status.st_dev, status.st_ino);  // a snapshot has the numbers of what it was made from
    const auto twin = twins_.find(id);
    const bool isNew = copied_.IsNew(status.st_ctim) && (twin == twins_.end() || twin->second != changed());
    if (!unwritten || levels_.back().isNewcomer || isNew || isDescribed) return PutAside(entry.name, !unwritten);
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
  bool PutAside(const std::string &name, bool isWritten) const {
    const Fd late = LateFolder();
    if (!late) return false;
    const std::string from = Reach(way_.Folder(), name);
    std::string to = Reach(late.Get(), name);
    if (faccessat(late.Get(), name.c_str(), F_OK, AT_SYMLINK_NOFOLLOW) == 0 || (IsMadeAgain() && IsInCopy(name))) {
      char free[PATH_MAX];
      do {
        if (Default_GenerateNewName(to.c_str(), free, sizeof free) < 0) return false;
        to = free;
      } while (IsInCopy(BaseName(to)));
    }
    // exFAT knows no metadata, but some programs keep it there as on ext3.
    const int type = type_ == FS_UNKNOWN ? FS_EXT3 : type_;
    if (RenameToNew(AT_FDCWD, from, AT_FDCWD, to) == 0)
      return TEBOEARename(from.c_str(), to.c_str(), type, &kNoIndex), true;
    if (errno != EXDEV || isWritten) return errno == ENOENT;  // a copy would lack what is still to be written
    constexpr TEBOCopyArgs kAsItIs = {.keepOwner = 1, .copyACL = 1, .eaMode = 1};
    return TEBOCopyWholeEntry(from.c_str(), to.c_str(), &kAsItIs, type_, type_) == 0 && Unlink(name, 0);
  }

  // Whether what is in the folder that it stands in was made when all had gone from there, or from one above.
  bool IsMadeAgain() const {
    return std::any_of(levels_.begin(), levels_.end(), [](const Level &level) { return level.round > 0; });
  }

  // Where what is late in the folder that it stands in goes: the same way leads there, through folders with the same rights.
  Fd LateFolder() const {
    Fd late(openat(way_.Top(), ".", kFolder)), old(openat(way_.Top(), ".", kFolder));
    for (size_t i = 1; late && i < levels_.size(); i++) {
      const std::string &name = levels_[i].name, &lateName = i == 1 ? late_ : name;
      old = Fd(openat(old.Get(), name.c_str(), kFolder));
      Fd next(openat(late.Get(), lateName.c_str(), kFolder));
      if (!next && errno == ENOENT && old) next = MakeLate(late.Get(), lateName, old.Get(), levels_[i].mode);
      late = std::move(next);
    }
    return late;
  }

  // It has its rights before its name: nobody can tell them once the old folder is closed.
  static Fd MakeLate(int above, const std::string &name, int old, mode_t mode) {
    const std::string draft = MakeBeside([&](const char *free) { return mkdirat(above, free, 0700); });
    Fd folder(openat(above, draft.c_str(), kFolder));
    if (!folder) return folder;
    CopyRights(old, folder.Get(), mode, true);
    return RenameToNew(above, draft, above, name) == 0 ? std::move(folder) : Fd();
  }

  static constexpr int kFolder = O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC;
  Descent way_;
  int type_ = -1;
  std::vector<Level> levels_;  // the first one is above the folder that is removed
  // Files of which a name is gone, and when: that alone has made their time new.
  std::map<std::pair<dev_t, ino_t>, int64_t> twins_;
  std::string late_, copy_;
  CopyClock copied_;
};

}  // namespace

bool TakeApart(const std::string &folder, const std::string &late, const std::string &copy, const CopyClock &copied) {
  return Removal(folder.substr(0, folder.rfind('/') + 1), BaseName(late), copy, copied).Run(BaseName(folder));
}
