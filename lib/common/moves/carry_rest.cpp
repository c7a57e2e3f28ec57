#include "common/common.h"

#include "common/moves/carry_rest.h"

#include <linux/limits.h>
#include <tebosdk/copy.h>
#include <tebosdk/ea.h>
#include <tebosdk/fs.h>
#include <tebosdk/share.h>
#include <tebosdk/steps/copy.h>

#include <unordered_set>

#include "common/copied_time.h"
#include "common/draft.h"
#include "common/moves/closed_copy.h"
#include "common/moves/move_place.h"
#include "common/tell_indexes.h"
#include "common/tree.h"
#include "common/twins.h"

namespace {

struct Entry {
  std::string name, copied;  // in the folder, and in the copy
  struct stat file;
};

// What has its name in the copy already.
struct Found {
  bool isThere = false;
  bool looksAlike = false;
  bool isOld = false;          // the entry has changed since it was copied
  bool isTheirs = false;       // others use the copy, and this stays
  bool lacksMetadata = false;  // or, where it isn't theirs, has an older one
};

// What the entry needs to be in the copy.
enum class Need {
  kNothing,
  kMetadata,
  kCopy,
  kCopyInPlace,  // of what is there
  kCopyBeside    // under a name of its own
};

Need Decide(const Found &found) {
  if (!found.isThere) return Need::kCopy;
  if (found.looksAlike && (found.isTheirs || !found.isOld))
    return found.lacksMetadata ? Need::kMetadata : Need::kNothing;
  return found.isTheirs ? Need::kCopyBeside : Need::kCopyInPlace;
}

bool LooksAlike(const struct stat &file, const struct stat &copy) {
  if ((file.st_mode & S_IFMT) != (copy.st_mode & S_IFMT)) return false;
  if (S_ISLNK(file.st_mode)) return file.st_size == copy.st_size;  // the length of its text
  return !S_ISREG(file.st_mode) || (file.st_size == copy.st_size && HasSameTime(file.st_mtim, copy.st_mtim));
}

bool HasMetadata(const std::string &file) {
  char path[PATH_MAX];
  const char *name = file.c_str();
  const auto isThere = [&](int result) { return result == 0 && TLIBCFileExist(path); };
  return isThere(TEBOEAPathNoADFS(EA_LAYOUT_FILE, name, EA_RESOURCE, path, sizeof path)) ||
         isThere(TEBOEAPathNoADFS(EA_LAYOUT_FILE, name, EA_STREAM, path, sizeof path)) ||
         isThere(TEBOEADirPath(EA_LAYOUT_FOLDER, name, path, sizeof path));
}

// What the options of the copy say of a single entry. Nobody is asked, or told of its progress.
TEBOCopyArgs OptionsOf(const Rest &rest) {
  constexpr TEBOCopyArgs kAsItIs = {.keepOwner = 1, .copyACL = 1};
  const TEBOCopyArgs &asked = rest.options ? *rest.options : kAsItIs;
  return {.overwrite = -1,
          .keepOwner = asked.keepOwner,
          .copyACL = asked.copyACL,
          .uid = asked.uid,
          .gid = asked.gid,
          .eaMode = asked.eaMode};
}

int64_t MadeAt(const std::string &folder) {  // 0 where its file system doesn't know
  struct statx status {};
  if (statx(AT_FDCWD, folder.c_str(), 0, STATX_BTIME, &status) != 0 || !(status.stx_mask & STATX_BTIME)) return 0;
  return Nanoseconds(status.stx_btime.tv_sec, status.stx_btime.tv_nsec);
}

// Goes through a folder and its copy side by side: each entry is there already, or comes there now.
class Carrier {
 public:
  Carrier(const std::string &folder, const std::string &copy, Rest &rest)
      : path_(folder),
        from_(Open(folder.c_str(), O_RDONLY | O_DIRECTORY)),
        to_(Open(copy.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW)),
        sourceType_(from_ ? TEBOGetFSTypeByFd(from_.Folder()) : -1),
        targetType_(to_ ? TEBOGetFSTypeByFd(to_.Folder()) : -1),
        rest_(rest),
        options_(OptionsOf(rest)),
        isClosed_(!rest.others && IsClosed(copy)) {
    if (rest.others) rest.others->Look();
  }

  // False: something of the folder is not in the copy.
  bool Run() {
    if (!from_ || !to_ || !Begin()) return Missing(".");
    while (!levels_.empty()) {
      rest_.clock->Look();
      std::vector<FolderEntry> &left = levels_.back().left;
      if (left.empty()) {
        if (!End()) return false;
        continue;
      }
      const FolderEntry next = std::move(left.back());
      left.pop_back();
      if (!IsMetadata(next.name) && !GoOnWith(next.name, next.type == DT_DIR)) return Missing(next.name);
    }
    return syncfs(to_.Top()) == 0 || Missing(".");
  }

 private:
  struct Level {
    std::vector<FolderEntry> left;
    bool hasNewMetadata;  // of something in it
  };

  // Carries an entry of the folder that it stands in, and enters it where that is a folder.
  bool GoOnWith(const std::string &name, bool isFolder) {
    Entry entry{name, CopiedName(name)};
    if (!Carry(&entry) || (isFolder && !from_.Enter(name))) return IsGone(name);  // a later look removes its copy
    return !isFolder || (to_.Enter(entry.copied) && Begin());
  }

  bool Begin() {
    auto entries = ListFolder(from_.Folder());
    struct stat status;
    if (!entries || fstat(from_.Folder(), &status) != 0) return false;
    if (isClosed_ && HasChanged(status) && !RemoveGone(*entries)) return false;
    if (!levels_.empty()) {  // the top gets its rights when the copy is opened
      const std::string copy = Reach(to_.Folder(), ".");
      if (HasChanged(status) && IsOurs(copy))
        CopyRights(from_.Folder(), to_.Folder(), status.st_mode, options_.keepOwner == 1);
      if (rest_.isLast) FinishCopy(copy);
    }
    // On exFAT that is a folder like others. Its turn is the last: a file that is copied again loses what its copy has there.
    std::partition(entries->begin(), entries->end(), [](const FolderEntry &entry) { return entry.name == "@eaDir"; });
    levels_.push_back({std::move(*entries), HasNewMetadata(from_.Folder(), "@eaDir", *rest_.clock)});
    return true;
  }

  bool End() {
    if (const std::string lost = FindLostName(); !lost.empty()) return errno = EEXIST, Missing(lost);
    struct stat status;
    if (IsOurs(Reach(to_.Folder(), ".")) && fstat(from_.Folder(), &status) == 0) {
      const timespec times[] = {status.st_atim, status.st_mtim};
      futimens(to_.Folder(), times);
    }
    levels_.pop_back();
    return levels_.empty() || (from_.Leave() && to_.Leave()) || Missing("..");
  }

  // Whether an entry is in the copy, with what belongs to it, perhaps only now.
  bool Carry(Entry *entry) {
    if (fstatat(from_.Folder(), entry->name.c_str(), &entry->file, AT_SYMLINK_NOFOLLOW) != 0) return false;
    const Need need = Decide(Find(*entry));
    if (need == Need::kNothing) return true;
    if (need == Need::kMetadata) return CarryMetadata(*entry);
    if (need == Need::kCopyInPlace && !Remove(entry->copied)) return false;
    if (need == Need::kCopyBeside && !FindFreeName(&entry->copied)) return false;
    return Copy(*entry);
  }

  Found Find(const Entry &entry) const {
    struct stat copy;
    if (fstatat(to_.Folder(), entry.copied.c_str(), &copy, AT_SYMLINK_NOFOLLOW) != 0) return {};
    const bool isFolder = S_ISDIR(entry.file.st_mode);
    // The time of a folder doesn't tell what others have changed in it.
    const bool isTheirs = rest_.others && (S_ISDIR(copy.st_mode) || rest_.others->IsNew(copy.st_ctim));
    const bool mayLack = isTheirs ? !HasMetadata(Target(entry)) : levels_.back().hasNewMetadata;
    return {.isThere = true,
            .looksAlike = LooksAlike(entry.file, copy) && !(isFolder && IsAnother(entry)),
            .isOld = !isFolder && HasChanged(entry.file),
            .isTheirs = isTheirs,
            .lacksMetadata = mayLack && (isClosed_ || HasMetadata(Source(entry)))};
  }

  // For functions that want a path.
  std::string Source(const Entry &entry) const { return Reach(from_.Folder(), entry.name); }
  std::string Target(const Entry &entry) const { return Reach(to_.Folder(), entry.copied); }

  bool IsGone(const std::string &name) const {
    struct stat status;
    return fstatat(from_.Folder(), name.c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0 && errno == ENOENT;
  }

  bool HasChanged(const struct stat &file) const { return rest_.clock->IsNew(file.st_ctim); }

  // Whether a folder has been renamed since the copy: what has its name there is the copy of another one then, whose
  // files may look just like its own, as those of yesterday's backup do.
  bool IsAnother(const Entry &entry) const {
    const std::string copy = Target(entry);
    if (isClosed_ && HasCopyMark(copy)) return !IsUnfinishedCopy(copy, Source(entry));
    // Without a mark, times tell: a new name changes the folder itself and the one above, but not what it holds.
    struct stat above;
    return HasChanged(entry.file) && !rest_.clock->IsNew(entry.file.st_mtim) && fstat(from_.Folder(), &above) == 0 &&
           rest_.clock->IsNew(above.st_mtim) && IsOurs(copy);
  }

  // Whether the move alone has made a folder of the copy: else that keeps its rights and times.
  bool IsOurs(const std::string &folder) const {
    if (isClosed_) return true;
    struct stat status;
    return MadeAt(folder) >= rest_.clock->Begun() && lstat(folder.c_str(), &status) == 0 &&
           !(rest_.others && rest_.others->IsNew(status.st_ctim));
  }

  // A file with several names is copied once, and its copy gets the others, too. What a folder holds has its turn next.
  bool Copy(const Entry &entry) {
    const std::string source = Source(entry), target = Target(entry);
    const Fd twin = twins_.Find(entry.file, to_);
    const bool isLinked = twin && LinkOpenFile(twin.Get(), to_.Folder(), entry.copied.c_str()) == 0;
    if (isLinked ? !CarryMetadata(entry)
                 : TEBOCopyWholeEntry(source.c_str(), target.c_str(), &options_, sourceType_, targetType_) < 0)
      return false;
    if (isClosed_ && S_ISDIR(entry.file.st_mode)) MarkCopy(target, source);
    struct stat copy;
    if (S_ISREG(entry.file.st_mode) && entry.file.st_nlink > 1 && lstat(target.c_str(), &copy) == 0)
      twins_.Note(entry.file, to_.WayTo(entry.copied), copy);
    return true;
  }

  bool CarryMetadata(const Entry &entry) const {
    const std::string source = Source(entry), target = Target(entry);
    if (isClosed_) TEBOEARemove(target.c_str(), targetType_, &kNoIndex);
    return TEBOCopyWholeMetadata(source.c_str(), target.c_str(), sourceType_, targetType_) == 0;
  }

  bool FindFreeName(std::string *name) const {
    char free[PATH_MAX];
    if (rest_.keepsNames) return errno = EEXIST, false;
    if (Default_GenerateNewName(Reach(to_.Folder(), *name).c_str(), free, sizeof free) < 0) return false;
    *name = BaseName(free);
    return true;
  }

  bool Remove(const std::string &name) const {
    if (RemoveTree(to_.Folder(), name) < 0) return false;
    TEBOEARemove(Reach(to_.Folder(), name).c_str(), targetType_, &kNoIndex);
    return true;
  }

  // What is in the copy alone was in the folder when it was copied.
  bool RemoveGone(const std::vector<FolderEntry> &entries) const {
    std::unordered_set<std::string> names = {"@eaDir"};
    for (const FolderEntry &entry : entries) names.insert(CopiedName(entry.name));
    const auto copied = ListFolder(to_.Folder());
    return copied && std::all_of(copied->begin(), copied->end(), [&](const FolderEntry &entry) {
             return names.contains(entry.name) || Remove(entry.name);
           });
  }

  // What went with the files that it belongs to. Where a file system knows no metadata, as exFAT, it is a folder like others.
  bool IsMetadata(const std::string &name) const {
    return (name == "@eaDir" && sourceType_ != FS_UNKNOWN) ||
           (name.starts_with("._") && (sourceType_ == FS_VFAT || sourceType_ == FS_NTFS));
  }

  std::string CopiedName(const std::string &name) const {
    char safe[PATH_MAX];
    const bool isOther =
        targetType_ == FS_VFAT && TEBOStrReplaceFATReservedChar(("/" + name).c_str(), safe, sizeof safe) == 0;
    return isOther ? safe + 1 : name;
  }

  // A name of the folder that is one with another to FAT: of what they stand for, only the last has arrived.
  std::string FindLostName() const {
    if (targetType_ != FS_VFAT && targetType_ != FS_UNKNOWN /* as exFAT */) return "";
    const auto entries = ListFolder(from_.Folder()), copied = ListFolder(to_.Folder());
    if (!entries || !copied) return ".";
    std::unordered_set<std::string> listed, found;
    for (const FolderEntry &entry : *copied) listed.insert(entry.name);
    for (const FolderEntry &entry : *entries) {
      const std::string name = CopiedName(entry.name);
      const std::string own = listed.contains(name) ? name : NameInFolder(to_.Folder(), name);
      if (!own.empty() && !found.insert(own).second) return entry.name;
    }
    return "";
  }

  bool Missing(const std::string &name) const {
    LOG(LOG_ERR, "%s is not whole in its new place: %s, %m", path_.c_str(), name.c_str());
    return false;
  }

  const std::string path_;
  Descent from_, to_;
  const int sourceType_, targetType_;
  Rest &rest_;
  const TEBOCopyArgs options_;
  const bool isClosed_;  // nobody else gets into the copy
  std::vector<Level> levels_;
  Twins twins_;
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

bool CarryRest(const std::string &folder, const std::string &copy, Rest &rest) {
  if (!rest.clock) rest.clock = CopyClock::Of(copy);
  const int64_t begun = rest.clock->Look();
  const IndexesTogether together;
  if (!Carrier(folder, copy, rest).Run()) return false;
  rest.clock->GoOnFrom(begun);
  return true;
}

bool IsWhole(const std::string &folder, const std::string &copy) {
  Rest rest = {.others = CopyClock::From(0), .keepsNames = true};  // all that is there stays
  return CarryRest(folder, copy, rest);
}
