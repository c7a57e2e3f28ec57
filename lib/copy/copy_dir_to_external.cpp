/*
 * Copies or moves a shared folder by way of a staging folder, so that the target's name never
 * shows a half-filled copy. The data goes to staging first, is then renamed to the target, and
 * only after that is the old folder retired, or the copy opened when the old one stays. What stood
 * at the target is set aside meanwhile and put back when a later step fails. The locks are held
 * until the function returns.
 */
#include "common/common.h"

#include <tebosdk/ea.h>
#include <tebosdk/share.h>

#include "base/change.h"
#include "common/moves/move_place.h"
#include "common/moves/retire.h"
#include "common/volumes/folder_clients.h"
#include "copy/copy_internal.h"

namespace {

constexpr TEBOCopyArgs kPlain = {};

// The result of the removal isn't enough: the path must also be gone afterwards, or this fails.
int Clear(const std::string &path) {
  struct stat status;
  if (SHAREIRemoveDir(path.c_str(), 0) >= 0 && lstat(path.c_str(), &status) != 0) return 0;
  FAILED("Failed to clean share at path : %s, teboerr=[0x%04X]", path.c_str(), TLIBCErrGet());
  return RECORD(kErrUnlink);
}

// For clean-up after another failure or a cancelled copy: that outcome is what the caller hears
// of, so trouble here is only logged.
void Discard(const std::string &path) {
  const KeepRecord keep;
  if (Clear(path) < 0) LOG(LOG_ERR, "Failed to remove the dir which path = %s and type = [0]", path.c_str());
}

int CopyToStaging(const CopyJob &copy, const std::string &source, const std::string &staging) {
  const std::string folder = FolderOf(staging);
  if (TEBOShareSetDestFolder(folder.c_str(), 1, 0777) < 0) {  // others may have copies there, too
    FAILED("Failed to mkdir = %s, teboerr=[0x%04X]", folder.c_str(), TLIBCErrGet());
    return RECORD(kErrMakeFolder);
  }
  // Remains of an earlier run must go first: the tree is not to fill up folders, so one that
  // exists there would be refused as taken.
  if (Clear(staging) < 0) return -1;
  if (CopyDirectory(copy, source, staging) == 0) return 0;
  FAILED("Failed to copy share to other volume:%s, szDestPath:%s, teboerr=[0x%04X]", source.c_str(), staging.c_str(),
         TLIBCErrGet());
  return RECORD(kErrCopy);
}

// A copy that doesn't count leaves its place to what was there.
void LeavePlace(const std::string &target, const std::string &aside) {
  Discard(target);
  if (!aside.empty()) PutBack(aside, target);
}

// Here copied is the descriptor of the staging folder's top, open since the copy was made. It
// stays with the folder through the rename, so it serves both to recognise the folder and to sync
// its file system.
int MoveIntoPlace(const std::string &source, const std::string &staging, const std::string &target, int copied,
                  std::string *aside) {
  const Spot from = Named(staging), to = Named(target);
  struct stat wanted, found;  // others may write beside the copy
  if (fstat(copied, &wanted) != 0 || !from.Stat(&found) || found.st_ino != wanted.st_ino ||
      found.st_dev != wanted.st_dev)
    return FAIL(kErrMove, "%s is no longer what was copied there", staging.c_str());
  // RenameToNew doesn't replace what exists, so the target's name has to be free before it. An
  // aside that stays empty means there is nothing to put back.
  if (MakeWay(target, source, aside) < 0) return RECORD(kErrUnlink);
  CloseCopy(staging);
  MarkCopy(staging, source);
  if (RenameToNew(from.folder, from.name, to.folder, to.name) != 0) {
    FAIL(kErrMove, "Failed to change share to other volume:%s, szDestPath:%s, errno=%d/%m", staging.c_str(),
         target.c_str(), errno);
    if (!aside->empty()) PutBack(*aside, target);
    return -1;
  }
  const bool described = TEBOEARename(staging.c_str(), target.c_str(), -1, &kNoIndex) >= 0;
  // The old folder may go only when the new one is on the disk.
  if (described && syncfs(copied) == 0) return 0;
  FAIL(kErrMove, "Failed to sync %s, errno=%d/%m", target.c_str(), errno);
  return LeavePlace(target, *aside), -1;
}

}  // namespace

int TEBOCopyDirToExternal(const char *oldPath, const char *newPath, int keepOld, const TEBOCopyArgs *options) {
  const AsRoot root;
  if (!oldPath || !*oldPath || !newPath || !*newPath) return FAIL(kErrBadParameter, "Parameters error.");
  const std::string source = PlainPath(oldPath), target = PlainPath(newPath);
  struct stat from, to;
  // Both paths may lead to one folder under two names, for example through a link, as stat follows
  // links. Going on would set aside the very folder that is to be copied.
  if (stat(oldPath, &from) == 0 && stat(newPath, &to) == 0 && from.st_dev == to.st_dev && from.st_ino == to.st_ino)
    return 0;  // it is there already
  if (!PlaceOnVolume(target)) return FAIL(kErrBadPath, "%s is on no volume", newPath);

  const ChangeLock lock(target, 0);
  if (lock.Code()) return FAIL(lock.Code(), "Others move a share to %s, errno=%m", target.c_str());
  std::optional<ChangeLock> sourceLock;
  // Only a move locks the source, and only kErrLock stops it here, whereas any code from the
  // target's lock does.
  if (!keepOld && sourceLock.emplace(source, 0).Code() == kErrLock)
    return FAIL(kErrLock, "Others move %s, errno=%m", source.c_str());
  if (JudgeMove(source, target) < 0 || (!keepOld && (JudgeMounts(source) < 0 || RefuseUsedFolder(source) < 0)))
    return -1;
  Rest rest = {.options = options ? options : &kPlain, .mode = 0777};
  // When this returns true the call ends with success before anything is copied.
  if (!keepOld && FinishRetiring(source, target, rest)) return 0;
  rest.clock.emplace();
  const NoUmask noUmask;
  // For the target "/volume2/photos" this is "/volume2/@tmp/photos". Being beside the target keeps
  // it on the same file system, which the rename needs.
  const std::string staging = FolderOf(target) + "/@tmp/" + BaseName(target);
  TEBOCopyArgs copied = *rest.options;
  copied.move = 0;                           // until all has arrived, the old folder stays whole
  if (!keepOld) copied.clearArchiveBit = 0;  // would be a change of all its folders, and they go anyway
  CopyTree tree;
  tree.fillsUp = false;
  // In a move, an entry that vanishes from the source before its turn doesn't count as a failure.
  tree.isInUse = !keepOld;
  tree.before = LookAtClock, tree.argument = &*rest.clock;
  // Both file system types start as -1, and CopyDirectory finds them out from the paths.
  CopyJob copy{&copied, nullptr, -1, -1, IsBelowShare(source.c_str()), &tree};
  copy.leaves = true;  // who keeps the old folder removes it later
  if (CopyToStaging(copy, source, staging) < 0) {
    Discard(staging);
    return FAILED("Failed to Copy share's data to @tmp: oldpath = %s , newpath = %s, errno=0x%X\n", oldPath, newPath,
                  TLIBCErrGet());
  }
  // CopyDirectory returns 0 for a cancelled copy, too, so this must be asked before the incomplete
  // staging folder could take the target's place.
  if (tree.cancelled) return Discard(staging), 0;
  std::string aside;
  if (MoveIntoPlace(source, staging, target, tree.to.Top(), &aside) < 0) {
    Discard(staging);
    return FAILED("Failed to move share's data from @tmp: oldpath = %s , newpath = %s, errno=0x%X\n", oldPath, newPath,
                  TLIBCErrGet());
  }
  rest.clock->NoteAt(target);
  // If the old folder can't be retired, the new one is removed and what was set aside returns to
  // the target.
  if (!keepOld) return Retire(source, target, rest) < 0 ? LeavePlace(target, aside), -1 : 0;
  OpenCopy(source, target, rest);
  return 0;
}
