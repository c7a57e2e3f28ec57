#include "common/common.h"

#include <sys/resource.h>
#include <sys/xattr.h>
#include <tebosdk/backup.h>
#include <tebosdk/ea.h>

#include <set>

#include "common/kernel/mounts.h"
#include "common/move_place.h"
#include "copy/copy_internal.h"

namespace {

// How many new files may share one sync, each with an open descriptor: the caller may have few left.
size_t WaitTogether() {
  constexpr rlim_t kMost = 128, kOthers = 80;  // these are for folders and metadata
  rlimit limit{};
  const Fd open = Open("/proc/self/fd", O_RDONLY | O_DIRECTORY);
  const auto used = open ? ListFolder(open.Get()) : std::nullopt;
  if (!used || getrlimit(RLIMIT_NOFILE, &limit) != 0 || limit.rlim_cur < used->size() + kOthers) return 1;
  return std::clamp<rlim_t>(limit.rlim_cur - used->size() - kOthers, 1, kMost);
}

// The system's own folders and files of metadata, which go with what they belong to.
bool IsLeftOut(const std::string &name) { return name.starts_with("._") || TEBOEAIsHiddenDir(name.c_str()) == 1; }

// 0 done, 1 when it must be copied, -1.
int RenameFolder(const CopyJob &copy, const Spot &source, const Spot &target) {
  struct stat moved {};
  const bool isFolder = source.Stat(&moved) && S_ISDIR(moved.st_mode);  // and no link to one
  int result = RenameToNew(source.folder, source.name, target.folder, target.name);
  const bool exists = result != 0 && errno == EEXIST;
  if (exists && (!isFolder || IsTaken(copy, target) || !copy.tree->fillsUp)) return 1;
  if (exists) result = RenameOver(source.folder, source.name, target.folder, target.name);  // an empty one
  if (result != 0) {
    if (errno == EBUSY || errno == EEXIST || errno == EXDEV || errno == ENOTEMPTY) return 1;
    const int code = errno == EROFS ? kErrPermission : SourceErrorCode(errno, kErrVanished);
    return FAIL(code, "rename fail from(%s) to(%s) reason[(%d)%m]", source.path.c_str(), target.path.c_str(), errno);
  }
  Claim(copy, target, exists);
  if (!CarryRenamed(copy, source, moved, target)) return -1;
  if (copy.options->progress) {
    const TEBO_COPY_DIR_SIZE size = copy.steps ? copy.steps->GetDirSize : nullptr;
    copy.Progress(size ? size(source.path.c_str(), target.path.c_str()) : TLIBGetFullDirSize(target.Reach().c_str()),
                  0);
  }
  return 0;
}

// 1 when it is new, 0 when there was one, -1.
int MakeFolder(const CopyJob &copy, const Spot &source, const Spot &target, mode_t mode) {
  if (mkdirat(target.folder, target.name.c_str(), (mode & 0777) | S_IRWXU) == 0) return Claim(copy, target, false), 1;
  const int error = errno;
  const bool taken = error == EEXIST && IsTaken(copy, target);
  if (error != EEXIST || taken || !copy.tree->fillsUp) {
    if (taken)
      NameIsTaken(source);
    else
      FAIL(TargetErrorCode(error, kErrNotFound), "failed to mkdir path = %s, reason=[(%d)/%s]", target.path.c_str(),
           error, strerror(error));
    return copy.Failed(taken ? source.path : target.path);
  }
  // A link to a folder is followed when the caller names it, not when it lies in a folder that is filled up.
  struct stat status;
  if (!target.Stat(&status, target.IsNamed() ? 0 : AT_SYMLINK_NOFOLLOW))
    return FAIL(SourceErrorCode(errno, kErrNotFound, kErrStat), "failed to stat destination path = %s, reason=[(%d)%m]",
                target.path.c_str(), errno);
  if (!S_ISDIR(status.st_mode)) return FAIL(kErrNoFolder, "[%s] is no folder", target.path.c_str());
  return Claim(copy, target, true), 0;
}

using FolderIds = std::set<std::pair<dev_t, ino_t>>;

// A folder, and those that it lies in.
FolderIds WithThoseAbove(int folder) {
  FolderIds ids;
  struct stat status;
  for (Fd at(openat(folder, ".", O_PATH | O_DIRECTORY | O_CLOEXEC));
       at && fstat(at.Get(), &status) == 0 && ids.insert({status.st_dev, status.st_ino}).second;)
    at = Fd(openat(at.Get(), "..", O_PATH | O_DIRECTORY | O_CLOEXEC));
  return ids;
}

// Copies folder after folder: first the files of one, then what its folders hold, then what belongs to it as a whole.
class FolderCopy {
 public:
  explicit FolderCopy(const CopyJob &copy) : copy_(copy), tree_(*copy.tree) {}

  int Copy(const Spot &source, const Spot &target) {
    sourcePath_ = tree_.source, targetPath_ = tree_.target;
    if (Begin(source, target) < 0) Failed();
    while (!levels_.empty()) {
      if (tree_.before) tree_.before(tree_.argument);
      Level &level = levels_.back();
      if (level.folders.empty() || (failure_ && copy_.options->stopOnError) || Job(level).Cancelled()) {
        if (!End(source, target)) Failed();
        continue;
      }
      const std::string name = std::move(level.folders.back());
      level.folders.pop_back();
      const std::string to = copy_.targetType == FS_VFAT ? FatPath(name) : name;
      if (level.failed && copy_.options->move && HoldsSource(to)) {
        FAIL(kErrStep, "[%s/%s] stays: it would replace what has not moved", sourcePath_.c_str(), name.c_str());
        continue;
      }
      if (Begin({tree_.from.Folder(), name, sourcePath_ + '/' + name},
                {tree_.to.Folder(), to, targetPath_ + '/' + to}) < 0 &&
          !HasGone(name))
        Failed();
    }
    return failure_ ? -1 : 0;
  }

 private:
  struct Level {
    std::string source, target;  // their names in the folders above
    struct stat status;
    TLIBCSTAT record;
    TargetFolder into;
    bool hasMetadata, failed;
    std::vector<std::string> folders;  // still to be copied, the next one last
  };

  CopyJob Job(Level &level) const {
    CopyJob job = copy_;
    job.into = &level.into;
    job.hasMetadata = level.hasMetadata;
    return job;
  }

  // The first failure is the one that the caller is told of. What holds it is not whole either.
  void Failed() {
    if (!failure_) failure_.emplace();
    if (!levels_.empty()) levels_.back().failed = true;
  }

  bool HasGone(const std::string &name) const {
    struct stat status;
    return tree_.isInUse && !levels_.empty() &&
           fstatat(tree_.from.Folder(), name.c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0 && errno == ENOENT;
  }

  // Whether a folder of the target is one that is being moved, or holds the source: all that is in "photos" goes to the folder
  // above, and another "photos" is in it.
  bool HoldsSource(const std::string &target) const {
    struct stat status;
    return !aboveSource_.empty() && fstatat(tree_.to.Folder(), target.c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0 &&
           aboveSource_.contains({status.st_dev, status.st_ino});
  }

  // Makes the folder and copies its files. -1 when there is nothing to go on with.
  int Begin(const Spot &source, const Spot &target) {
    const CopyJob copy = levels_.empty() ? copy_ : Job(levels_.back());
    if (IsSame(source, target, source.IsNamed() ? 0 : AT_SYMLINK_NOFOLLOW) &&
        !(copy.options->move && IsOtherCase(source.folder, source.name, target.folder, target.name)))
      return 0;  // all is there, with its owner and metadata
    if (copy.options->move) {
      const int moved = RenameFolder(copy, source, target);
      if (moved <= 0) return moved;
    }
    const bool top = levels_.empty();
    if (top) tree_.from = Descent(Fd(openat(source.folder, source.name.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)));
    const bool entered = top ? static_cast<bool>(tree_.from) : tree_.from.Enter(source.name);
    auto entries = entered ? ListFolder(tree_.from.Folder()) : std::nullopt;
    if (!entries) {
      FAIL(SourceErrorCode(errno, kErrVanished), "failed to opendir: source dir name = %s, reason=[(%d)%m]",
           source.path.c_str(), errno);
      copy.Failed(source.path);
      return LeaveSource(entered && !top);
    }
    Level level{.source = source.name, .target = target.name, .failed = false};
    if (fstat(tree_.from.Folder(), &level.status) != 0 || TLIBCFileFStat(tree_.from.Folder(), 9, &level.record) != 0) {
      FAIL(SourceErrorCode(errno, kErrVanished, kErrStat), "TLIBCFileStat: (%s), %m", source.path.c_str());
      return LeaveSource(!top);
    }
    if (!top && level.status.st_dev == tree_.targetTop.st_dev && level.status.st_ino == tree_.targetTop.st_ino) {
      FAIL(kErrStep, "[%s] is where the copy goes", source.path.c_str());
      return LeaveSource(true);
    }
    const int made = MakeFolder(copy, source, target, level.record.mode);
    if (made < 0) return LeaveSource(!top);
    if (struct stat filled; made == 0 && !aboveSource_.empty() && target.Stat(&filled))
      filled_.insert({filled.st_dev, filled.st_ino});
    const int links = made == 1 ? O_NOFOLLOW : 0;  // nobody can have put one in the place of a new folder
    if (top)
      tree_.to = Descent(Fd(openat(target.folder, target.name.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC | links)));
    if (top ? !tree_.to : !tree_.to.Enter(target.name)) {
      FAIL(SourceErrorCode(errno, kErrNotFound), "failed to open dest path = %s, reason=[(%d)%m]", target.path.c_str(),
           errno);
      return LeaveSource(!top);
    }
    if (top) fstat(tree_.to.Top(), &tree_.targetTop);
    if (top && made == 0) aboveSource_ = WithThoseAbove(tree_.from.Top());
    if (!aboveSource_.empty()) aboveSource_.insert({level.status.st_dev, level.status.st_ino});
    level.into = {made == 1, fgetxattr(tree_.to.Folder(), "system.posix_acl_default", nullptr, 0) > 0, {}, {}};
    if (made == 0) {
      const auto old = ListFolder(tree_.to.Folder());
      for (const FolderEntry &entry : old.value_or(std::vector<FolderEntry>())) level.into.old.insert(entry.name);
    }
    if (!top) {
      sourcePath_ += '/' + source.name;
      targetPath_ += '/' + target.name;
    }
    levels_.push_back(std::move(level));
    CopyFiles(&levels_.back(), std::move(*entries));
    return 0;
  }

  int LeaveSource(bool entered) {
    const KeepRecord keep;
    if (entered && !tree_.from.Leave()) levels_.clear();
    return -1;
  }

  void CopyFiles(Level *level, std::vector<FolderEntry> entries) {
    const auto isMetadata = [](const std::string &name) { return name == "@eaDir" || name.starts_with("._"); };
    level->hasMetadata =
        copy_.sourceType == FS_HFSPLUS || std::any_of(level->into.old.begin(), level->into.old.end(), isMetadata) ||
        std::any_of(entries.begin(), entries.end(), [&](const FolderEntry &entry) { return isMetadata(entry.name); });
    const CopyJob copy = Job(*level);
    for (FolderEntry &entry : entries) {
      if (IsLeftOut(entry.name)) continue;
      if (entry.type == DT_DIR) {
        level->folders.push_back(std::move(entry.name));
        continue;
      }
      if (copy.Cancelled() || (failure_ && copy.options->stopOnError)) break;
      if (tree_.before) tree_.before(tree_.argument);
      if (CopyEntry(copy, entry) < 0 && !HasGone(entry.name)) Failed();
      if (tree_.written.size() >= tree_.waitTogether && PublishWritten(copy) < 0) Failed();
    }
    if (PublishWritten(copy) < 0) Failed();
    std::reverse(level->folders.begin(), level->folders.end());
    // These go last: they may replace what is still to move.
    std::stable_partition(level->folders.begin(), level->folders.end(), [&](const std::string &name) {
      return HoldsSource(copy.targetType == FS_VFAT ? FatPath(name) : name);
    });
  }

  int CopyEntry(const CopyJob &copy, const FolderEntry &entry) const {
    const std::string name = copy.targetType == FS_VFAT ? FatPath(entry.name) : entry.name;
    Spot source{tree_.from.Folder(), entry.name, sourcePath_ + '/' + entry.name};
    Spot target{tree_.to.Folder(), name, targetPath_ + '/' + name};
    if (entry.type != DT_REG) return CopyNode(copy, source, std::move(target)) < 0 ? copy.Failed(source.path) : 0;
    if (!copy.steps || !copy.steps->CopyFile) return CopyFile(copy, std::move(source), std::move(target));
    return copy.steps->CopyFile(source.path.c_str(), target.path.c_str(), copy.options, -1, copy.targetType,
                                copy.belowShare, copy.steps);
  }

  // What belongs to the folder as a whole. False on failure.
  bool End(const Spot &topSource, const Spot &topTarget) {
    const Level level = std::move(levels_.back());
    levels_.pop_back();
    const bool top = levels_.empty();
    const CopyJob copy = top ? copy_ : Job(levels_.back());
    const bool whole = CopyAttributes(copy, level.record, tree_.from.Folder(), tree_.to.Folder(), level.into.isNew);
    if (tree_.isInUse) MarkCopy(Reach(tree_.to.Folder()) + "/.", Reach(tree_.from.Folder()) + "/.");
    if (!level.failed && copy.options->clearArchiveBit && !copy.Cancelled() &&
        TEBOBackupCleanDirArchiveBit(Reach(tree_.from.Folder()).c_str()) < 0)
      LOG(LOG_ERR, "TEBOBackupCleanDirArchiveBit() failed!! szDir=[%s], teboerr=[0x%04X]", sourcePath_.c_str(),
          TLIBCErrGet());
    if (top) return Finish(copy, topSource, topTarget, level, whole);
    if (!tree_.from.Leave() || !tree_.to.Leave()) {
      levels_.clear();
      return FAIL(kErrStep, "the copy ends: %s or %s was moved meanwhile, errno=%m", sourcePath_.c_str(),
                  targetPath_.c_str()),
             false;
    }
    const Spot source{tree_.from.Folder(), level.source, sourcePath_};
    const Spot target{tree_.to.Folder(), level.target, targetPath_};
    sourcePath_.resize(sourcePath_.size() - level.source.size() - 1);
    targetPath_.resize(targetPath_.size() - level.target.size() - 1);
    return Finish(copy, source, target, level, whole);
  }

  bool Finish(const CopyJob &copy, const Spot &source, const Spot &target, const Level &level, bool whole) const {
    const Carried metadata = CopyMetadata(copy, source, target);
    TellOfCopy(copy, source, target);
    if (level.failed) return false;
    if (!whole || metadata == Carried::kNot)
      return FAIL(whole ? MetadataErrorCode() : int{kErrNoSpace}, "[%s] stays: its metadata did not arrive",
                  source.path.c_str()),
             false;
    if (!copy.options->move) return true;
    // A folder that was there before belongs to its owner, and so does the one that was to fill it up.
    if (!level.into.isNew && copy.options->overwrite != 1) return true;
    if (filled_.contains({level.status.st_dev, level.status.st_ino})) return true;
    return RemoveMoved(copy, source, level.status, target, metadata) == 0;
  }

  const CopyJob &copy_;
  CopyTree &tree_;
  std::vector<Level> levels_;
  FolderIds aboveSource_;  // with the folders of the source that were entered; none where the target is new
  FolderIds filled_;       // folders of the target: one of the source may be among them, and stays
  std::string sourcePath_, targetPath_;
  std::optional<KeepRecord> failure_;
};

bool IsBelow(const std::string &path, const std::string &folder) {
  return path.starts_with(folder == "/" ? folder : folder + '/');
}

uint64_t MountOf(const std::string &path) {  // 0 where an older kernel doesn't tell
  struct statx status {};
  return statx(AT_FDCWD, path.c_str(), 0, STATX_MNT_ID, &status) == 0 && status.stx_mask & STATX_MNT_ID
             ? status.stx_mnt_id
             : 0;
}

// A path's file system, and where it lies there: a folder may be mounted at several places.
std::pair<dev_t, std::string> PlaceOnDisk(const std::vector<Mount> &mounts, const std::string &path) {
  const Mount *found = nullptr;
  for (const Mount &mount : mounts)
    if ((path == mount.path || IsBelow(path, mount.path)) && (!found || mount.path.size() >= found->path.size()))
      found = &mount;
  if (!found) return {};
  const std::string rest = path.substr(found->path == "/" ? 0 : found->path.size());
  return {found->device, (found->root == "/" ? "" : found->root) + rest};
}

// Whether the target would lie in the source, by its path, a link, or another mount: a copy would never come to its end.
bool IsInside(const std::string &target, const std::string &source) {
  Heap<char> outer(realpath(source.c_str(), nullptr)), inner(realpath(target.c_str(), nullptr));
  const bool exists = static_cast<bool>(inner);
  if (!exists) inner.reset(realpath(FolderOf(target).c_str(), nullptr));
  if (!outer || !inner) return false;
  const std::string from = outer.get(), to = std::string(inner.get()) + (exists ? "" : "/new");
  if (IsBelow(to, from)) return true;
  const uint64_t mount = MountOf(from);
  if (mount && mount == MountOf(inner.get())) return false;
  const auto mounts = ReadMounts();
  if (!mounts) return true;
  const auto [sourceDisk, sourcePlace] = PlaceOnDisk(*mounts, from);
  const auto [targetDisk, targetPlace] = PlaceOnDisk(*mounts, to);
  return sourceDisk == targetDisk && IsBelow(targetPlace, sourcePlace);
}

}  // namespace

int CopyDirectory(CopyJob copy, const std::string &source, const std::string &target) {
  if (!FindCopyType(source, &copy.sourceType) || !FindCopyType(FolderOf(target), &copy.targetType)) return -1;
  if (IsInside(target, source)) return FAIL(kErrStep, "[%s] lies in [%s]", target.c_str(), source.c_str());
  CopyTree &tree = *copy.tree;
  tree.source = source;
  tree.target = copy.targetType == FS_VFAT ? FatPath(target) : target;
  tree.top = Named(source);
  tree.waitTogether = WaitTogether();
  const IndexesTogether together;
  std::optional<KeepRecord> failure;
  if (FolderCopy(copy).Copy(tree.top, Named(tree.target)) < 0) failure.emplace();
  const bool removed = RemoveMovedTree(copy) == 0;
  if (failure || !removed) return -1;
  if (tree.cancelled) RECORD(kErrCancelled);
  return 0;
}

int TEBOCopyDirectoryExI(const char *source, const char *destination, const TEBOCopyArgs *options, int sourceType,
                         int destinationType, int belowShare, TEBOCopyArgsEx *steps) {
  if (INVALID(!source || !destination)) return -1;
  const TEBOCopyArgs none{};
  CopyTree tree;
  return CopyDirectory({options ? options : &none, steps, sourceType, destinationType, belowShare, &tree}, source,
                       destination);
}

int TEBOCopyDirectoryI(const char *source, const char *destination, const TEBOCopyArgs *options, int sourceType,
                       int destinationType, int belowShare) {
  return TEBOCopyDirectoryExI(source, destination, options, sourceType, destinationType, belowShare, nullptr);
}

int TEBOFileCopyDirectoryEx(const char *source, const char *destination, const TEBOCopyArgs *options,
                            TEBOCopyArgsEx *steps) {
  if (INVALID(!source || !destination)) return -1;
  const NoUmask noUmask;
  return TEBOCopyDirectoryExI(source, destination, options, -1, -1, IsBelowShare(source) || IsBelowShare(destination),
                              steps);
}

int TEBOFileCopyDirectory(const char *source, const char *destination, const TEBOCopyArgs *options) {
  return TEBOFileCopyDirectoryEx(source, destination, options, nullptr);
}
