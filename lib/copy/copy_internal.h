#pragma once

#include <tebosdk/copy.h>
#include <tebosdk/fs.h>

#include <array>
#include <functional>
#include <unordered_set>

#include "base/system.h"
#include "common/containers.h"
#include "common/draft.h"
#include "common/failure.h"
#include "common/tell_indexes.h"
#include "common/tree.h"
#include "common/twins.h"

// A name in an open folder, and the path that people know it by. Below what a caller has named, nothing is looked up by
// its path: somebody could put a link in the place of a folder.
struct Spot {
  int folder;  // AT_FDCWD when it can't be opened: then the name is the whole path, and tells the same error
  std::string name, path;  // in a tree, the path of its folder's top, a slash, and the way down
  Fd held = Fd();          // the folder, where the caller named the spot

  bool IsNamed() const { return static_cast<bool>(held); }
  bool Stat(struct stat *status, int flags = AT_SYMLINK_NOFOLLOW) const {
    return fstatat(folder, name.c_str(), status, flags) == 0;
  }
  // For functions that want a path.
  std::string Reach() const { return folder == AT_FDCWD ? name : Format("/proc/self/fd/%d/%s", folder, name.c_str()); }
};
Spot Named(const std::string &path);
bool IsSame(const Spot &a, const Spot &b, int flags = AT_SYMLINK_NOFOLLOW);
bool LeadsTo(const Spot &source, const Spot &target);  // as a link, which would replace its own end
inline std::string Reach(int file) { return Format("/proc/self/fd/%d", file); }

struct WrittenFile {
  Spot source, target;
  struct stat from;
  struct stat old;  // what stands there; its mode is 0 when nothing does
  std::unique_ptr<Draft> draft;
};

// What the levels of one folder copy share.
struct CopyTree {
  struct Moved {
    std::string path;
    struct stat copied;
    bool leavesMetadata;
  };
  std::string source, target;  // the top folders
  Spot top{AT_FDCWD, "", ""};  // that of the source
  Descent from, to;
  bool fillsUp = true;               // false: the target may not exist
  bool isInUse = false;              // what has gone from the source when its turn comes isn't missed
  void (*before)(void *) = nullptr;  // each file, with this argument
  void *argument = nullptr;
  std::vector<WrittenFile> written;  // files of one folder that replace others once they are on the disk
  size_t waitTogether = 1;           // so many at most, for each has an open descriptor
  std::vector<Moved> moved;          // sources that go once their copies are on the disk, folders after what is in them
  size_t movedBytes = 0;
  bool leavesMetadata = false;  // that of one of them stays
  Twins twins;
  bool cancelled = false;
  std::optional<Indexes> indexes;  // that its source or target may be in; nothing: nobody has asked yet
};

// A folder of the target that a folder of the tree is copied into.
struct TargetFolder {
  bool isNew;                           // nothing stood there
  bool inherits;                        // it has access-control lists for new files
  std::unordered_set<std::string> old;  // names that stood there
  std::unordered_set<std::string> ours;
};

// One copy: what is asked for, and what was found out.
struct CopyJob {
  const TEBOCopyArgs *options;
  TEBOCopyArgsEx *steps;  // may be NULL
  int sourceType, targetType, belowShare;
  CopyTree *tree;                // NULL for a single file
  TargetFolder *into = nullptr;  // the same
  bool hasMetadata = true;       // the source's folder may hold some
  bool leaves = false;           // the caller removes the source when all has arrived
  bool isMetadata = false;       // which any client can write: no program among it acts for its owner
  bool links = false;            // of metadata: it gets second names where it can, since the source's goes next

  // Stays so in a tree; the record tells the caller, since the result of a cancelled copy is 0.
  bool Cancelled() const {
    const bool cancelled = (tree && tree->cancelled) || (options->cancelled && options->cancelled() != 0);
    if (cancelled) RECORD(kErrCancelled);
    if (tree) tree->cancelled = cancelled;
    return cancelled;
  }
  void Progress(uint64_t step, uint64_t done) const {
    if (options->progress) options->progress(step, done);
  }
  // A failure that the caller is told of; it is the result.
  int Failed(const std::string &path) const {
    if (options->failed) options->failed(path.c_str(), TLIBCErrGet());
    return -1;
  }
  // Then what the target can't hold is lost, which a mere copy does without.
  bool SourceGoes() const { return leaves || options->move; }
  // In a new folder only this copy can have put something.
  bool MayReplace() const { return options->overwrite == 1 && !(into && into->isNew); }
};

// Files made during a copy get the modes that the copy gives them.
class NoUmask {
 public:
  NoUmask() : old_(umask(0)) {}
  ~NoUmask() { umask(old_); }
  NoUmask(const NoUmask &) = delete;
  NoUmask &operator=(const NoUmask &) = delete;

 private:
  mode_t old_;
};

inline std::string FolderOf(std::string_view path) {
  const size_t end = path.find_last_not_of('/'), slash = path.rfind('/', end);
  if (slash == std::string_view::npos) return ".";
  return std::string(path.substr(0, std::max<size_t>(slash, 1)));
}

// Whether a path leads into a shared folder.
inline bool IsBelowShare(std::string_view path) { return path.starts_with("/volume") && Split(path, "/").size() >= 3; }

// The path with its last part as FAT can hold it.
std::string FatPath(const std::string &path);

// The codes of failed calls on a source and on a target; a missing path has a code of its own at each step.
int SourceErrorCode(int error, int missing = kErrStep, int other = kErrStep);
int TargetErrorCode(int error, int missing = kErrStep);
// That of metadata which did not arrive: the recorded one when there was no room.
int MetadataErrorCode();

// The indexes that hear of what is copied.
Indexes IndexesOf(const CopyJob &copy);

// Fills in a type that is not known yet; false when the path can't be examined.
bool FindCopyType(const std::string &path, int *type);

// Opens a file; a pipe would wait for its other end, and doesn't.
Fd OpenWithoutWaiting(int folder, const char *name, int flags, mode_t mode = 0);

// Moves a file, link or device within its file system. 0 done, 1 when it must be copied, -1.
int MoveByRename(CopyJob copy, const Spot &source, const Spot &target);

// Whether what stands at a target was put there by this copy: where names that differ in case, or otherwise, are one, the
// first gets it.
bool IsTaken(const CopyJob &copy, const Spot &target);
void Claim(const CopyJob &copy, const Spot &target, bool exists);  // before what exists is replaced
int NameIsTaken(const Spot &source, Place caller = Here());

// Decides about what stands where a copy goes, which may lead to another target. 1 to go on, 0 when it stays, -1. The mode
// of `old` is 0 when there is nothing.
int ChooseTarget(const CopyJob &copy, const Spot &source, const struct stat &from, Spot *target, struct stat *old);
// What stands there stays: 0 or -1. Or the new one gets a free name, where the caller wants that: 1.
int KeepTarget(const CopyJob &copy, const Spot &source, const Spot &target);
int FindFreeName(const CopyJob &copy, const Spot &source, Spot *target);
// Whether a file that is to be kept is only what a power cut has left of an earlier copy: its beginning, with the source's time.
bool IsCutOff(const CopyJob &copy, const Spot &source, const Spot &target);

// Each copies, or moves, one thing: 0 or -1. A node is a link, device, pipe or socket.
int CopyFile(const CopyJob &copy, Spot source, Spot target);
int PublishWritten(const CopyJob &copy);  // what CopyFile() has left to the folder's end
int CopyNode(const CopyJob &copy, const Spot &source, Spot target);
// Whether a path, whose last name may be yet to come, leads below a folder, also by a link or another mount.
bool LiesIn(const std::string &path, const std::string &folder);
// A folder with all below it. The caller brings the tree, which tells afterwards whether anything was left out.
int CopyDirectory(CopyJob copy, const std::string &source, const std::string &target);

// Owner, extended attributes, mode, lists and times of an open file or folder. False when there was no room for an
// attribute that the target could hold; when the source goes, for any.
bool CopyAttributes(const CopyJob &copy, const TLIBCSTAT &from, int source, int target, bool isNew = true);
// A file that takes another's place may be read and written by those who could do that with both.
void KeepAccess(const CopyJob &copy, const Spot &old, mode_t mode, int target);
void SetOwner(const CopyJob &copy, const struct stat &from, int folder, const char *name);

// The metadata beside a file: kNot when it did not arrive, though the target can hold it or the source goes; kStays when a user
// may not touch it, who can copy and move the file.
enum class Carried { kAll, kStays, kNot };
Carried CopyMetadata(const CopyJob &copy, const Spot &source, const Spot &target, bool renamed = false);
// False for most files, which then have no more to do with it.
bool MayHaveMetadata(const CopyJob &copy, const Spot &source);
bool HasMetadataBeside(const CopyJob &copy, const Spot &file);  // its folder has some
// Whether a call has failed for users who may not touch metadata: no reason to refuse them a file.
bool MayNotTouch(const CopyJob &copy, int error);
// A power cut may have emptied that of a copy which is to be kept: then it comes again. The file stays as it is. False, recorded.
bool BringLostMetadata(const CopyJob &copy, const Spot &source, const Spot &target);
// The names in "@eaDir" that belong to a file: two streams, and the folder of what other programs keep of it. FAT and NTFS have the
// streams in one file beside the file itself.
std::array<std::string, 3> NamesBeside(const std::string &file);
inline bool IsAppleDouble(const CopyJob &copy) { return copy.targetType == FS_VFAT || copy.targetType == FS_NTFS; }
void TellOfCopy(const CopyJob &copy, const Spot &source, const Spot &target, bool renamed = false);

// Lets the metadata of what was renamed follow; where it can't, the old name is back. False, recorded.
bool CarryRenamed(const CopyJob &copy, const Spot &source, const struct stat &moved, const Spot &target);
// Gives a file its name by giveName(), which answers 1 when it has it, else 0 or -1, and first its metadata its place there. That
// arrives under the draft's name, where it may fail without harm. When the file doesn't get the name, all is as it was.
int GiveNameWithMetadata(const CopyJob &copy, const Spot &source, const Spot &target, Draft &draft,
                         const std::function<int()> &giveName, Carried *arrived);

// Whether another file of the source's volume has come in the place of one.
bool IsReplaced(const CopyJob &copy, const Spot &spot, const struct stat &file);
// Removes a moved source when the copy is on the disk: at once, or together with others of its tree. 0 or -1.
int RemoveMoved(const CopyJob &copy, const Spot &source, const struct stat &copied, const Spot &target,
                Carried metadata = Carried::kAll);
// Removes the metadata that a renamed file has left, unless another file has the name now.
void RemoveMetadata(const CopyJob &copy, const Spot &source);
int RemoveMovedTree(const CopyJob &copy);
