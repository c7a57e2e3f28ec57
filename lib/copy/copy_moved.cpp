/*
 * Removes the source of a move, but not before its copy has been synced. A single source goes at
 * once; in a tree RemoveMoved() collects them, and RemoveMovedTree() syncs the target's file
 * system once for all of them, then walks down from the source's open top folder. Sources that
 * stay below the batch limits wait until RemoveMovedTree() is called. Remove() compares each file
 * with what was copied, and leaves it where it is when they differ.
 */
#include "common/common.h"

#include <tebosdk/ea.h>

#include "common/moves/keep_writers_out.h"
#include "copy/copy_internal.h"

namespace {

// Whichever is reached first ends a batch: 4096 sources, or 4 << 20 = 4194304 bytes of their
// paths, which bounds the memory that a large tree takes.
constexpr size_t kTogether = 4096, kBytesTogether = 4 << 20;  // sources that share one sync

// Whether only metadata is left in a folder: that goes with it.
bool IsEmptied(int folder) {
  const auto entries = ListFolder(folder);
  return entries &&
         std::all_of(entries->begin(), entries->end(), [](const auto &entry) { return entry.name == "@eaDir"; });
}

// A link that was named stands for what it leads to.
int LinkFlags(const Spot &source, const struct stat &copied) {
  return source.IsNamed() && !S_ISLNK(copied.st_mode) ? 0 : AT_SYMLINK_NOFOLLOW;
}

// Some file systems make the numbers of their inodes up, and give a file another one when the kernel had forgotten it.
bool HasLastingInodes(int type) { return type >= 0 && type != FS_VFAT && type != FS_CIFS && type != FS_GVFS; }

bool HasChanged(const CopyJob &copy, const Spot &source, const struct stat &copied) {
  struct stat now;
  // A source that has gone hasn't changed: its removal then meets ENOENT, which Remove() accepts,
  // and its metadata is still cleared away.
  if (!source.Stat(&now, LinkFlags(source, copied))) return false;
  return (HasLastingInodes(copy.sourceType) && now.st_ino != copied.st_ino) || now.st_size != copied.st_size ||
         now.st_mtim.tv_sec != copied.st_mtim.tv_sec || now.st_mtim.tv_nsec != copied.st_mtim.tv_nsec;
}

int Unlink(const Spot &source) {
  const int result = unlinkat(source.folder, source.name.c_str(), 0);
  // Linux answers EISDIR for a folder, which needs the other flag; that call fails when the folder
  // isn't empty.
  return result != 0 && errno == EISDIR ? unlinkat(source.folder, source.name.c_str(), AT_REMOVEDIR) : result;
}

int Remove(const CopyJob &copy, const Spot &source, const struct stat &copied, bool leavesMetadata) {
  // Declared out here so that what KeepWritersOut() returns is held until the source is unlinked.
  // It is asked before HasChanged(): the other way round, a write could slip in between the
  // comparison and the removal.
  std::optional<Fd> unwritten;
  if (S_ISDIR(copied.st_mode)) {
    const int flags = O_RDONLY | O_DIRECTORY | O_CLOEXEC | (source.IsNamed() ? 0 : O_NOFOLLOW);
    const Fd folder(openat(source.folder, source.name.c_str(), flags));
    // A folder that still holds something stays without an error. It isn't compared with its
    // copied state, since removing its files has changed its time.
    if (!folder || !IsEmptied(folder.Get())) return 0;
    if (copy.sourceType != FS_GVFS) {
      // Once metadata of some source in the tree had to stay, no "@eaDir" is cleared here, and a
      // folder that has one stays too.
      if (!copy.tree->leavesMetadata) TEBOEARemoveDanglingEADir(Reach(folder.Get()).c_str());
      if (faccessat(folder.Get(), "@eaDir", F_OK, AT_SYMLINK_NOFOLLOW) == 0) return 0;
    }
  } else if (S_ISREG(copied.st_mode) &&
             !(unwritten = KeepWritersOut(source.folder, source.name.c_str(), copy.sourceType,
                                          LinkFlags(source, copied) ? O_NOFOLLOW : 0))) {
    return FAIL(kErrStep, "[%s] stays: somebody has it open for writing", source.path.c_str());
  } else if (HasChanged(copy, source, copied)) {
    return FAIL(kErrStep, "[%s] stays: it has changed since it was copied", source.path.c_str());
  }
  if (Unlink(source) != 0 && errno != ENOENT) {
    if (errno == EBUSY) return 0;
    return FAIL(kErrUnlink, "failed to remove(%s), reason=[(%d)%m]", source.path.c_str(), errno);
  }
  const auto [files, media] = IndexesOf(copy);
  const TEBO_EA_INDEX indexes = {.file = files, .media = media};
  if (leavesMetadata)
    TellIndexesOfEnd(source.Reach().c_str(), {files, media});
  else
    TEBOEARemove(source.Reach().c_str(), copy.sourceType, &indexes);
  return 0;
}

// Goes from folder to folder of a tree. What was moved together lies near each other: beginning at the top each time would
// take time with the square of the depth.
class Way {
 public:
  explicit Way(int top) : top_(top) { Begin(); }
  int Folder() const { return descent_.Folder(); }

  // To "/" or "/folder/folder/". False with errno.
  bool Go(std::string_view folder) {
    // From "/a/b/" to "/a/c/" this leaves one folder, which cuts the place to "/a/", and the loop
    // below enters "c". If leaving fails, it begins at the top again; "/" matches every folder, so
    // the loop ends. The closing slash keeps "/a/b/" from matching "/a/bc/".
    while (descent_ && !folder.starts_with(at_)) {
      if (descent_.Leave())
        at_.resize(at_.rfind('/', at_.size() - 2) + 1);
      else
        Begin();
    }
    for (const std::string_view name : Split(folder.substr(at_.size()), "/")) {
      if (!descent_ || !descent_.Enter(std::string(name))) return false;
      at_.append(name) += '/';
    }
    return static_cast<bool>(descent_);
  }

 private:
  void Begin() {
    // Opened anew, so that the walk has a descriptor of its own and the tree keeps its top folder.
    descent_ = Descent(Fd(openat(top_, ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC)));
    at_.assign(1, '/');
  }

  int top_;
  Descent descent_;
  std::string at_;
};

}  // namespace

bool IsReplaced(const CopyJob &copy, const Spot &spot, const struct stat &file) {
  struct stat now;
  // False also when the name is free, or when inode numbers of this file system prove nothing.
  return HasLastingInodes(copy.sourceType) && spot.Stat(&now) && now.st_ino != file.st_ino;
}

void RemoveMetadata(const CopyJob &copy, const Spot &source) {
  constexpr TEBO_EA_INDEX kNone = {};
  struct stat newer;
  if (!source.Stat(&newer)) TEBOEARemove(source.Reach().c_str(), copy.sourceType, &kNone);
}

int RemoveMoved(const CopyJob &copy, const Spot &source, const struct stat &copied, const Spot &target,
                Carried metadata) {
  if (copy.Cancelled()) return 0;
  const bool leavesMetadata = metadata == Carried::kStays;
  if (CopyTree *tree = copy.tree; tree && tree->to) {  // which isn't open where the top folder itself was renamed
    tree->leavesMetadata |= leavesMetadata;
    // The path is kept rather than a descriptor, for thousands may wait; the way to it is walked
    // again later.
    tree->moved.push_back({source.path, copied, leavesMetadata});
    tree->movedBytes += source.path.size();
    return tree->moved.size() < kTogether && tree->movedBytes < kBytesTogether ? 0 : RemoveMovedTree(copy);
  }
  const Fd folder(openat(target.folder, ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  // What belongs to the file lies in others. Not every file system syncs folders.
  const auto sync = HasMetadataBeside(copy, target) ? syncfs : fsync;
  if (!folder || (sync(folder.Get()) != 0 && errno != EINVAL))
    return FAIL(TargetErrorCode(errno), "[%s] stays: failed to sync [%s], reason=[(%d)%m]", source.path.c_str(),
                target.path.c_str(), errno);
  return Remove(copy, source, copied, leavesMetadata);
}

int RemoveMovedTree(const CopyJob &copy) {
  CopyTree &tree = *copy.tree;
  // The list is emptied first: if the sync fails, these sources stay for good and aren't tried
  // again with the next batch.
  const auto moved = std::exchange(tree.moved, {});
  tree.movedBytes = 0;
  if (moved.empty()) return 0;
  // After a power cut before this sync, neither the source nor a complete copy might be left.
  if (syncfs(tree.to.Top()) != 0)
    return FAIL(TargetErrorCode(errno), "the moved files stay: failed to sync [%s], reason=[(%d)%m]",
                tree.target.c_str(), errno);
  int result = 0;
  Way way(tree.from.Top());
  // One that can't go doesn't hold up the rest; the result only remembers the failure.
  for (const auto &[path, copied, leavesMetadata] : moved) {
    if (path == tree.source) {
      if (Remove(copy, tree.top, copied, leavesMetadata) < 0) result = -1;
      continue;
    }
    const size_t name = path.rfind('/') + 1;
    // With the source "/v/src" and the path "/v/src/a/f", the name begins at 9, and 3 characters
    // from 6 on give "/a/". A file directly in the top folder gives "/".
    if (!way.Go(std::string_view(path).substr(tree.source.size(), name - tree.source.size())))
      result = FAIL(kErrStep, "[%s] stays: its folder was moved, errno=%m", path.c_str());
    else if (Remove(copy, {way.Folder(), path.substr(name), path}, copied, leavesMetadata) < 0)
      result = -1;
  }
  return result;
}
