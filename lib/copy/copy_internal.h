#pragma once

#include <tebosdk/copy.h>
#include <tebosdk/fs.h>

#include "base/system.h"
#include "common/containers.h"
#include "common/failure.h"
#include "copy/copy_draft.h"

struct WrittenFile {
  std::string source, target;
  struct stat from;
  std::unique_ptr<Draft> draft;
};

// What the levels of one folder copy share.
struct CopyTree {
  struct Moved {
    std::string path;
    struct stat copied;
  };
  std::string target;
  std::vector<WrittenFile> written;  // files that replace others once they are on the disk
  std::vector<Moved> moved;          // sources that go once their copies are on the disk, folders after what is in them
  StringHash twins;                  // files with several names: "device:inode" of the source, path of the copy
  bool cancelled = false;
  bool whole = true;  // false: something of the source was left out
};

// One copy: what is asked for, and what was found out.
struct CopyJob {
  const TEBOCopyArgs *options;
  TEBOCopyArgsEx *steps;  // may be NULL
  int sourceType, targetType, belowShare;
  CopyTree *tree;        // NULL for a single file
  bool fresh = false;    // the target's folder is new: nothing stands there
  bool inherits = true;  // the target's folder may have access-control lists for new files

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
  // What the source keeps: the result is no failure.
  int Left() const {
    if (tree) tree->whole = false;
    return 0;
  }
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

// Fills in a type that is not known yet; false when the path can't be examined.
bool FindCopyType(const std::string &path, int *type);

// Moves a file, link or device within its file system. 0 done, 1 when it must be copied, -1.
int MoveByRename(CopyJob copy, const std::string &source, const std::string &target);

// Decides about what stands where a copy goes, which may lead to another target. 1 to go on, 0 when it stays, -1.
int ChooseTarget(const CopyJob &copy, const struct stat &from, std::string *target, bool *exists);

// Each copies, or moves, one thing: 0 or -1. A node is a link, device, pipe or socket.
int CopyFile(const CopyJob &copy, const std::string &source, const std::string &target);
int PublishWritten(const CopyJob &copy);  // what CopyFile() has left to the tree
int CopyNode(const CopyJob &copy, const std::string &source, std::string target);
// A folder with all below it. The caller brings the tree, which tells afterwards whether anything was left out.
int CopyDirectory(CopyJob copy, const std::string &source, const std::string &target);

// Owner, mode, extended attributes and times of an open file or folder. False when there was no room for an attribute.
bool CopyAttributes(const CopyJob &copy, const TLIBCSTAT &from, int source, int target, bool setMode = true);
void SetOwner(const CopyJob &copy, const struct stat &from, const char *target);
// What depends on the name: the access-control list and the metadata beside the file. False when that did not arrive.
bool CopyListsAndMetadata(const CopyJob &copy, const std::string &source, const std::string &target,
                          bool renamed = false);

// Removes a moved source when the copy is on the disk: at once, or together with others of its tree. 0 or -1.
int RemoveMoved(const CopyJob &copy, const std::string &source, const struct stat &copied, const std::string &target);
int RemoveMovedTree(const CopyJob &copy);
