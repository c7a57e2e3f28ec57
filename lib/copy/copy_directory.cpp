#include "common/common.h"

#include <sys/resource.h>
#include <sys/xattr.h>
#include <tebosdk/backup.h>
#include <tebosdk/ea.h>

#include "common/moves/move_place.h"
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

enum class Rename { kDone, kMustCopy, kFailed };

Rename RenameFolder(const CopyJob &copy, const Spot &source, const Spot &target) {
  struct stat moved {};
  source.Stat(&moved);
  int result = RenameToNew(source.folder, source.name, target.folder, target.name);
  const bool exists = result != 0 && errno == EEXIST;
  if (exists) {
    // An empty folder gives way to another one, but not to a link that leads to one.
    if (!S_ISDIR(moved.st_mode) || IsTaken(copy, target)) return Rename::kMustCopy;
    result = RenameOver(source.folder, source.name, target.folder, target.name);
  }
  if (result != 0) {
    if (errno == EBUSY || errno == EEXIST || errno == EXDEV || errno == ENOTEMPTY) return Rename::kMustCopy;
    const int code = errno == EROFS ? kErrPermission : SourceErrorCode(errno, kErrVanished);
    FAIL(code, "rename fail from(%s) to(%s) reason[(%d)%m]", source.path.c_str(), target.path.c_str(), errno);
    return Rename::kFailed;
  }
  Claim(copy, target, exists);
  if (!CarryRenamed(copy, source, moved, target)) return Rename::kFailed;
  if (copy.options->progress) {
    const TEBO_COPY_DIR_SIZE size = copy.steps ? copy.steps->GetDirSize : nullptr;
    copy.Progress(size ? size(source.path.c_str(), target.path.c_str()) : TLIBGetFullDirSize(target.Reach().c_str()),
                  0);
  }
  return Rename::kDone;
}

bool IsSameFolder(int folder, const struct stat &other) {
  struct stat status;
  return fstat(folder, &status) == 0 && status.st_dev == other.st_dev && status.st_ino == other.st_ino;
}

// The source or the target: the way to the folder that is open there, and the path that people know it by.
class Side {
 public:
  Side(Descent *way, const Spot &top) : way_(*way), top_(top) {}
  const Spot &Top() const { return top_; }
  int Folder() const { return way_.Folder(); }
  const char *Path() const { return path_.c_str(); }
  Spot Entry(const std::string &name) const { return {Folder(), name, path_ + '/' + name}; }

  // The top or an entry of the open folder. False with errno. The flags are for the top, which may be a link.
  bool Enter(const Spot &folder, int flags = 0) {
    const int top = O_RDONLY | O_DIRECTORY | O_CLOEXEC | flags;
    if (!way_)
      way_ = Descent(Fd(openat(folder.folder, folder.name.c_str(), top)));
    else if (!way_.Enter(folder.name))
      return false;
    path_ = folder.path;
    return static_cast<bool>(way_);
  }

  // Gives the folder that it leaves, as an entry of the one above. Nothing with errno when that was moved meanwhile.
  std::optional<Spot> Leave() {
    if (way_.Depth() == 1) return Spot{top_.folder, top_.name, top_.path};  // which stays open
    if (!way_.Leave()) return std::nullopt;
    const std::string name = BaseName(path_);
    path_.resize(path_.size() - name.size() - 1);
    return Entry(name);
  }

 private:
  Descent &way_;
  const Spot &top_;
  std::string path_;
};

// Copies folder after folder: first the files of one, then what its folders hold, then what belongs to it as a whole.
class FolderCopy {
 public:
  FolderCopy(const CopyJob &copy, const Spot &source, const Spot &target)
      : copy_(copy), tree_(*copy.tree), from_(&tree_.from, source), to_(&tree_.to, target) {}

  // False on a failure.
  bool Copy() {
    if (!Begin(from_.Top(), to_.Top())) Failed();
    while (!levels_.empty()) {
      Level &level = levels_.back();
      if (level.folders.empty() || !GoesOn()) {
        End();
        continue;
      }
      const std::string name = std::move(level.folders.back());
      level.folders.pop_back();
      if (!Begin(from_.Entry(name), TargetOf(name))) Missed(name);
    }
    if (RemoveMovedTree(copy_) < 0) Failed();
    return !failure_;
  }

 private:
  struct Level {
    struct stat status;  // of the source
    TLIBCSTAT record;
    TargetFolder into;
    bool hasMetadata;
    bool goesUp;
    bool isTarget = false;             // another folder goes there, so that it stays
    bool failed = false;               // something in it did not arrive
    std::vector<std::string> folders;  // still to be copied, the next one last
  };

  // The task, with what is known of the open folders.
  CopyJob Job() {
    CopyJob job = copy_;
    if (levels_.empty()) return job;
    job.into = &levels_.back().into;
    job.hasMetadata = levels_.back().hasMetadata;
    return job;
  }

  Spot TargetOf(const std::string &name) const { return to_.Entry(copy_.targetType == FS_VFAT ? FatPath(name) : name); }

  // Asked before each file and folder.
  bool GoesOn() const {
    if (tree_.before) tree_.before(tree_.argument);
    return !(failure_ && copy_.options->stopOnError) && !copy_.Cancelled();
  }

  // The first failure is the one that the caller is told of. The copies of the open folders are not whole then.
  void Failed() {
    if (!failure_) failure_.emplace();
    for (Level &level : levels_) level.failed = true;
  }

  // An entry did not arrive: a failure, unless it has gone from a folder in use before its turn came.
  void Missed(const std::string &name) {
    struct stat status;
    if (!tree_.isInUse || from_.Entry(name).Stat(&status) || errno != ENOENT) Failed();
  }

  // Whether a folder goes to one that it lies in. When all that is in "photos" goes to the folder above, "photos/photos" goes to
  // "photos": last, and only when all else in there has arrived.
  bool GoesUp(const Spot &source, const Spot &target) const {
    return (levels_.empty() || levels_.back().goesUp) && LiesIn(source.Reach(), target.Reach());
  }

  // Moves a folder at once, or copies its files and leaves its folders to their turn. False on a failure.
  bool Begin(const Spot &source, const Spot &target) {
    const CopyJob copy = Job();
    if (IsSame(source, target, source.IsNamed() ? 0 : AT_SYMLINK_NOFOLLOW) &&
        !(copy.options->move && IsOtherCase(source.folder, source.name, target.folder, target.name)))
      return true;  // all is there, with its owner and metadata
    if (!levels_.empty() && levels_.back().failed && GoesUp(source, target))
      return FAIL(kErrStep, "[%s] stays: it would replace what has not moved", source.path.c_str()), false;
    if (copy.options->move) {
      const Rename rename = RenameFolder(copy, source, target);
      if (rename != Rename::kMustCopy) return rename == Rename::kDone;
    }
    if (!from_.Enter(source)) return CantRead(source);
    if (Fill(copy, source, target)) return true;
    if (!from_.Leave()) levels_.clear();
    return false;
  }

  bool CantRead(const Spot &source) const {
    FAIL(SourceErrorCode(errno, kErrVanished), "failed to opendir: source dir name = %s, reason=[(%d)%m]",
         source.path.c_str(), errno);
    return copy_.Failed(source.path), false;
  }

  // Opens the target of the open source, and copies the files.
  bool Fill(const CopyJob &copy, const Spot &source, const Spot &target) {
    auto entries = ListFolder(from_.Folder());
    if (!entries) return CantRead(source);
    Level level{.goesUp = GoesUp(source, target)};
    if (fstat(from_.Folder(), &level.status) != 0 || TLIBCFileFStat(from_.Folder(), 9, &level.record) != 0)
      return FAIL(SourceErrorCode(errno, kErrVanished, kErrStat), "TLIBCFileStat: (%s), %m", source.path.c_str()),
             false;
    if (tree_.to && IsSameFolder(tree_.to.Top(), level.status))
      return FAIL(kErrStep, "[%s] is where the copy goes", source.path.c_str()), false;
    auto into = OpenTarget(copy, source, target, level.record.mode);
    if (!into) return false;
    level.into = std::move(*into);
    for (Level &above : levels_) above.isTarget |= level.goesUp && IsSameFolder(to_.Folder(), above.status);
    levels_.push_back(std::move(level));
    CopyFiles(std::move(*entries));
    return true;
  }

  // Makes the folder, or finds the one that is to be filled up.
  std::optional<TargetFolder> OpenTarget(const CopyJob &copy, const Spot &source, const Spot &target, mode_t mode) {
    TargetFolder into{.isNew = mkdirat(target.folder, target.name.c_str(), (mode & 0777) | S_IRWXU) == 0};
    if (!into.isNew && errno != EEXIST) {
      FAIL(TargetErrorCode(errno, kErrNotFound), "failed to mkdir path = %s, reason=[(%d)/%m]", target.path.c_str(),
           errno);
      return copy.Failed(target.path), std::nullopt;
    }
    if (!into.isNew && (!tree_.fillsUp || IsTaken(copy, target))) {
      NameIsTaken(source);
      return copy.Failed(source.path), std::nullopt;
    }
    Claim(copy, target, !into.isNew);
    // A link is followed when the caller has named it, but nobody can have put one in the place of a new folder.
    if (!to_.Enter(target, into.isNew ? O_NOFOLLOW : 0)) {
      const bool isNoFolder = errno == ENOTDIR || errno == ELOOP;
      return FAIL(isNoFolder ? int{kErrNoFolder} : SourceErrorCode(errno, kErrNotFound),
                  "failed to open dest path = %s, reason=[(%d)%m]", target.path.c_str(), errno);
    }
    into.inherits = fgetxattr(to_.Folder(), "system.posix_acl_default", nullptr, 0) > 0;
    if (into.isNew) return into;
    const auto old = ListFolder(to_.Folder());
    for (const FolderEntry &entry : old.value_or(std::vector<FolderEntry>())) into.old.insert(entry.name);
    return into;
  }

  void CopyFiles(std::vector<FolderEntry> entries) {
    Level &level = levels_.back();
    const auto isMetadata = [](const std::string &name) { return name == "@eaDir" || name.starts_with("._"); };
    level.hasMetadata =
        copy_.sourceType == FS_HFSPLUS || std::any_of(level.into.old.begin(), level.into.old.end(), isMetadata) ||
        std::any_of(entries.begin(), entries.end(), [&](const FolderEntry &entry) { return isMetadata(entry.name); });
    const CopyJob copy = Job();
    for (FolderEntry &entry : entries) {
      if (IsLeftOut(entry.name)) continue;
      if (entry.type == DT_DIR) {
        level.folders.push_back(std::move(entry.name));
        continue;
      }
      if (!GoesOn()) break;
      if (CopyEntry(copy, entry) < 0) Missed(entry.name);
      if (tree_.written.size() >= tree_.waitTogether && PublishWritten(copy) < 0) Failed();
    }
    if (PublishWritten(copy) < 0) Failed();
    std::reverse(level.folders.begin(), level.folders.end());
    if (level.goesUp)
      std::stable_partition(level.folders.begin(), level.folders.end(),
                            [&](const std::string &name) { return GoesUp(from_.Entry(name), TargetOf(name)); });
  }

  int CopyEntry(const CopyJob &copy, const FolderEntry &entry) const {
    Spot source = from_.Entry(entry.name), target = TargetOf(entry.name);
    if (entry.type != DT_REG) return CopyNode(copy, source, std::move(target)) < 0 ? copy.Failed(source.path) : 0;
    if (!copy.steps || !copy.steps->CopyFile) return CopyFile(copy, std::move(source), std::move(target));
    return copy.steps->CopyFile(source.path.c_str(), target.path.c_str(), copy.options, -1, copy.targetType,
                                copy.belowShare, copy.steps);
  }

  // What belongs to the folder as a whole.
  void End() {
    const Level level = std::move(levels_.back());
    levels_.pop_back();
    const CopyJob copy = Job();
    const bool isWhole = CopyAttributes(copy, level.record, from_.Folder(), to_.Folder(), level.into.isNew);
    if (tree_.isInUse) MarkCopy(Reach(to_.Folder()) + "/.", Reach(from_.Folder()) + "/.");
    if (!level.failed && copy.options->clearArchiveBit && !copy.Cancelled() &&
        TEBOBackupCleanDirArchiveBit(Reach(from_.Folder()).c_str()) < 0)
      LOG(LOG_ERR, "TEBOBackupCleanDirArchiveBit() failed!! szDir=[%s], teboerr=[0x%04X]", from_.Path(), TLIBCErrGet());

    const auto source = from_.Leave(), target = to_.Leave();
    if (source && target) return Finish(copy, level, isWhole, *source, *target);
    FAIL(kErrStep, "the copy ends: %s or %s was moved meanwhile, errno=%m", from_.Path(), to_.Path());
    levels_.clear();
    Failed();
  }

  void Finish(const CopyJob &copy, const Level &level, bool isWhole, const Spot &source, const Spot &target) {
    const Carried metadata = CopyMetadata(copy, source, target);
    TellOfCopy(copy, source, target);
    if (level.failed) return;
    if (!isWhole || metadata == Carried::kNot) {
      FAIL(isWhole ? MetadataErrorCode() : int{kErrNoSpace}, "[%s] stays: its metadata did not arrive",
           source.path.c_str());
      return Failed();
    }
    // A folder that was there before belongs to its owner, and so does the one that was to fill it up.
    const bool goes = copy.options->move && !level.isTarget && (level.into.isNew || copy.options->overwrite == 1);
    if (goes && RemoveMoved(copy, source, level.status, target, metadata) < 0) Failed();
  }

  const CopyJob &copy_;
  CopyTree &tree_;
  Side from_, to_;
  std::vector<Level> levels_;
  std::optional<KeepRecord> failure_;
};

}  // namespace

int CopyDirectory(CopyJob copy, const std::string &source, const std::string &target) {
  if (!FindCopyType(source, &copy.sourceType) || !FindCopyType(FolderOf(target), &copy.targetType)) return -1;
  if (LiesIn(target, source)) return FAIL(kErrStep, "[%s] lies in [%s]", target.c_str(), source.c_str());
  CopyTree &tree = *copy.tree;
  tree.source = source;
  tree.target = copy.targetType == FS_VFAT ? FatPath(target) : target;
  tree.top = Named(source);
  tree.waitTogether = WaitTogether();
  const IndexesTogether together;
  if (!FolderCopy(copy, tree.top, Named(tree.target)).Copy()) return -1;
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
