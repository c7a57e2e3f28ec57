/*
 * Moves a share's folder to another place, usually on another volume. The copy first grows in the
 * temporary folder of the target's volume, is renamed into place when whole, and then the source
 * is retired; one step instead copies straight to the target. Move checks the paths, takes the
 * locks and finishes an earlier try before it starts the steps asked for. A Rest goes along from
 * copying to retiring, with the clock by which changes made meanwhile are followed.
 * ShareMoveFinish settles a move that was cut off.
 */
#include "common/common.h"

#include <tebosdk/copy.h>
#include <tebosdk/ea.h>
#include <tebosdk/steps/copy.h>
#include <tebosdk/steps/share.h>
#include <tebosdk/volume.h>

#include "base/change.h"
#include "common/accounts/homes.h"
#include "common/draft.h"
#include "common/moves/move_place.h"
#include "common/moves/retire.h"
#include "common/tree.h"
#include "common/volumes/folder_clients.h"
#include "share/share_internal.h"

namespace {

// "/volume1/photo" gives "/volume1", and that gives an empty string. A path without a slash comes
// back unchanged.
std::string FolderAbove(const std::string &path) { return path.substr(0, path.rfind('/')); }

// Device and inode are compared, so two spellings or a link lead to the same answer. A missing
// folder equals none.
bool IsSameFolder(const std::string &a, const std::string &b) {
  struct stat one, other;
  return stat(a.c_str(), &one) == 0 && stat(b.c_str(), &other) == 0 && one.st_dev == other.st_dev &&
         one.st_ino == other.st_ino;
}

// Starts with the folder above, so a path isn't inside itself. It must be absolute: without a
// slash the loop would not end.
bool IsInside(std::string path, const std::string &folder) {
  while (!(path = FolderAbove(path)).empty())
    if (IsSameFolder(path, folder)) return true;
  return false;
}

// True for "/volume1/@database/mysql", for example.
bool IsDatabase(const std::string &target) {
  return strcmp(BaseName(target), "mysql") == 0 && target.find("@database") != std::string::npos;
}

// Where the copy of a share waits until it is whole.
std::optional<std::string> StagedCopy(const std::string &target) {
  VOLUME_PATH_INFO volume;
  if (VolumePathParseEx(target.c_str(), &volume) < 0)
    return FAIL(kErrBadPath, "Fail to parse volume path from [%s]", target.c_str());
  char tmp[PATH_MAX];
  if (TEBOShareTmpPathGet(volume.root, tmp, sizeof tmp) < 0)
    return FAILED("Fail to get sharebin path from [%s]", volume.root);
  // Derived from the target alone, so a later call finds the copy that an earlier one has left.
  // Targets with the same last name on one volume share this place.
  return std::string(tmp) + "/" + BaseName(target);
}

// Extended attributes are removed separately after the tree, and a failure there doesn't count.
int Clear(const std::string &path) {
  if (RemoveTree(path) < 0)
    return FAIL(kErrUnlink, "Failed to clean share at path : %s, teboerr=[0x%04X]", path.c_str(), TLIBCErrGet());
  TEBOEARemove(path.c_str(), -1, nullptr);
  return 0;
}

// For undoing: the caller has a result of its own, so that of Clear is dropped.
void Discard(const std::string &path) {
  const KeepRecord keep;
  Clear(path);
}

// The two errors differ for a reason: ShareMoveFinish gives up when the volume is away, but goes
// on when it is read-only.
int CheckVolume(const std::string &target) {
  VOLUME_PATH_INFO root;
  MOUNT_VOL_INFO volume;
  if (VolumePathParseEx(target.c_str(), &root) < 0 || TEBOMountVolInfoGet(root.root, &volume) < 0)
    return FAIL(kErrNoVolume, "Failed to get volume info = %s, teboerr=[0x%04X]", target.c_str(), TLIBCErrGet());
  return volume.writable ? 0 : FAIL(kErrReadOnly, "%s is crashed", volume.path);
}

TEBOCopyArgs OptionsForAll(const TEBOCopyArgs *options) {
  // Without options the files keep their owners and lists: all would be the administrator's otherwise.
  TEBOCopyArgs copy = options ? *options : TEBOCopyArgs{.keepOwner = 1, .copyACL = 1};
  copy.move = 0;
  // A copy with gaps must not pass for a whole one, as the source goes afterwards.
  copy.stopOnError = 1;
  copy.enforceInherit = 1;
  copy.clearArchiveBit = 0;  // would be a change of all files, and they go anyway
  // WasCancelled reads the recorded error after the copy; an older cancellation would be taken for
  // one of this copy.
  TLIBCErrSetEx(0, __FILE_NAME__, __LINE__);
  return copy;
}

bool WasCancelled() { return TLIBCErrGet() == kErrCancelled; }

int FailToCopy(const std::string &source, const std::string &target) {
  if (WasCancelled()) return FAIL(kErrCancelled, "The copy of %s was cancelled", source.c_str());
  return FAIL(kErrCopy, "Failed to copy share to other volume:%s, szDestPath:%s, teboerr=[0x%04X]", source.c_str(),
              target.c_str(), TLIBCErrGet());
}

// Copies to a folder that is ours alone: it is closed, and gets what clients do meanwhile.
int CopyInUse(const std::string &source, const std::string &target, const TEBOCopyArgs *options, Rest *rest) {
  TEBOCopyArgs copy = OptionsForAll(options);
  copy.overwrite = 0;
  // Noted before the first file is copied, so that no change during the copy falls before it.
  rest->clock->NoteAt(target);
  const int result = TEBOCopyDirectoryInUse(source.c_str(), target.c_str(), &copy, LookAtClock, &*rest->clock);
  CloseCopy(target);  // it has got its folder's lists
  // CarryRest comes last and only after a whole copy: it brings over what changed in the source
  // while the copy ran.
  return result == 0 && !WasCancelled() && CarryRest(source, target, *rest) ? 0 : FailToCopy(source, target);
}

// Copies to a folder that somebody has filled already.
int FillUp(const std::string &source, const std::string &target, const TEBOCopyArgs *options) {
  // The caller's choice about overwriting holds here, unlike in CopyInUse, because the folder has
  // files of others. IsWhole then compares the two, since the copy's own result doesn't tell what
  // was there before.
  const TEBOCopyArgs copy = OptionsForAll(options);
  const int result = TEBOCopyWhole(source.c_str(), target.c_str(), &copy);
  return result == 0 && !WasCancelled() && IsWhole(source, target) ? 0 : FailToCopy(source, target);
}

int MakeClosed(const std::string &copy, const std::string &source) {
  // mkdir fails if anything has that name, even a link, so success means that the folder is new.
  if (mkdir(copy.c_str(), 0700) != 0) return -1;
  CloseCopy(copy);
  // Names the source, by which a later try can tell its own unfinished copy from a folder of
  // somebody else.
  MarkCopy(copy, source);
  return 0;
}

int CopyToStaging(const std::string &source, const std::string &target, const TEBOCopyArgs *options, Rest *rest) {
  if (CheckVolume(target) < 0) return -1;
  const auto staged = StagedCopy(target);
  // What an earlier try has left there goes first, or making the folder would fail.
  if (!staged || Clear(*staged) < 0) return -1;
  // Everybody may put something there: the folder must be a new one, and ours.
  if (MakeClosed(*staged, source) < 0) return FAIL(kErrMakeFolder, "Failed to mkdir = %s, errno=%m", staged->c_str());
  if (CopyInUse(source, *staged, options, rest) == 0) return 0;
  Discard(*staged);
  return -1;
}

// Puts the staged copy in its place. What else is there stays, under another name.
int MoveIntoPlace(const std::string &source, const std::string &target, Rest rest, const Record *record) {
  const auto staged = StagedCopy(target);
  if (!staged) return -1;
  const std::string above = FolderAbove(target);
  // A database's folder has one above it that may be missing. Something else of that name, such as
  // a link, is removed for it.
  if (IsDatabase(target) && !IsFolder(above)) {
    unlink(above.c_str());
    if (mkdir(above.c_str(), 0700) != 0)
      return FAIL(errno == ENOSPC ? int{kErrNoSpace} : kErrMakeFolder, "Failed to mkdir : %s , reason=%m",
                  above.c_str());
  }
  struct stat status;
  // Needed above all when placing is asked for alone, with the copy made by an earlier call. A
  // link in its place doesn't count.
  if (lstat(staged->c_str(), &status) != 0 || !S_ISDIR(status.st_mode))
    return FAIL(kErrMove, "There is no copy at %s", staged->c_str());
  std::string aside;
  // `aside` receives the name under which the former content of the target waits; it stays empty
  // if there was none.
  if (MakeWay(target, source, &aside) < 0)
    return FAIL(kErrUnlink, "Failed to clean share at path : %s, teboerr=[0x%04X]", target.c_str(), TLIBCErrGet());
  // Marked before the renaming, so the folder has its mark from the moment it appears at the
  // target.
  MarkCopy(*staged, source);
  if (RenameToNew(AT_FDCWD, *staged, AT_FDCWD, target) != 0) {
    FAIL(kErrMove, "Failed to change share to other volume:%s, szDestPath:%s, errno=%d/%m", staged->c_str(),
         target.c_str(), errno);
    if (!aside.empty()) PutBack(aside, target);
    Discard(*staged);
    return -1;
  }
  // There is no clock when this call hasn't copied anything.
  if (rest.clock) rest.clock->NoteAt(target);
  // Extended attributes go by path and have to follow the new name. Only then is the source
  // retired.
  if (TEBOEARename(staged->c_str(), target.c_str(), -1, nullptr) >= 0 && Retire(source, target, rest, record) == 0)
    return 0;
  // Just a clear 0 lets the copy be removed. If the record leads to it, or can't be read, removing
  // it might delete the share's only current files.
  if (record && record->leadsToCopy() != 0) return -1;  // the share may be here all the same
  Discard(target);
  if (!aside.empty()) PutBack(aside, target);
  return -1;
}

int CopyStraight(const std::string &source, const std::string &target, const TEBOCopyArgs *options, Rest *rest) {
  if (CheckVolume(target) < 0) return -1;
  const bool isLeft = IsUnfinishedCopy(target, source);  // by a try that was cut off
  // The clock of the earlier try replaces the new one from Move, so that changes since that try
  // aren't missed.
  if (isLeft) rest->clock = CopyClock::Of(target);
  // A folder that exists and isn't an unfinished copy belongs to somebody else and is filled up,
  // not closed.
  const bool isOurs = isLeft || MakeClosed(target, source) == 0;
  // After a failure the target stays, and the next try can go on with it.
  if ((isOurs ? CopyInUse(source, target, options, rest) : FillUp(source, target, options)) < 0) return -1;
  return Retire(source, target, *rest);
}

// Held while a share moves: two copies that wait under one name would become one.
class MoveLocks {
 public:
  // Members are made in the order in which they are declared: the target is locked before the
  // source, and the homes last.
  MoveLocks(const std::string &source, const std::string &target) : target_(target, 0), source_(source, 0) {
    if (IsHomes(source)) homes_.emplace(5);
  }
  // 0: held, but for a place of which the volume is away.
  int Code() const {
    if (target_.Code() == kErrLock || source_.Code() == kErrLock) return kErrLock;
    return homes_ ? homes_->Code() : 0;
  }

 private:
  ChangeLock target_, source_;
  std::optional<HomesLock> homes_;
};

int Move(const char *oldPath, const char *newPath, int step, const TEBOCopyArgs *options,
         const Record *record = nullptr) {
  // Relies on the constants from SHARE_MOVE_COPY to SHARE_MOVE_CLEAN following each other without
  // foreign values between.
  const bool isKnown = (step >= SHARE_MOVE_COPY && step <= SHARE_MOVE_CLEAN) || step == SHARE_MOVE_STRAIGHT;
  if (!isKnown) return -1;
  if (!newPath || (step != SHARE_MOVE_CLEAN && (!oldPath || !std::string_view(oldPath).starts_with("/volume") ||
                                                !std::string_view(newPath).starts_with("/volume"))))
    return FAIL(kErrBadParameter, "Parameters error.");
  const std::string target = PlainPath(newPath);
  // Cleaning concerns the staged copy alone. The old path may be null, and no locks are taken.
  if (step == SHARE_MOVE_CLEAN) {
    const auto staged = StagedCopy(target);
    return staged ? Clear(*staged) : -1;
  }
  const std::string source = PlainPath(oldPath);
  // PlainPath may give another path than the caller's, so the beginning is tested again.
  if (!source.starts_with("/volume") || !target.starts_with("/volume"))
    return FAIL(kErrBadPath, "%s or %s is on no volume", oldPath, newPath);
  // A copy into its own source would meet itself, and retiring the outer folder would take the
  // inner one along.
  if (IsInside(target, source) || IsInside(source, target))
    return FAIL(kErrBadParameter, "%s and %s lie in each other", source.c_str(), target.c_str());
  const MoveLocks locks(source, target);
  if (locks.Code()) return FAIL(locks.Code(), "Others use %s or %s, errno=%m", source.c_str(), target.c_str());
  // All objections are raised before anything is written.
  if (JudgeMove(source, target) < 0 || JudgeMounts(source) < 0 || RefuseUsedFolder(source) < 0) return -1;
  // Without options, and where owners are kept, a folder stays as closed as it was.
  Rest rest = {.options = options};
  // The database goes first: it stays closed whatever the options say about owners.
  if (step != SHARE_MOVE_STRAIGHT && IsDatabase(target))
    rest.mode = 0700, rest.hasLists = false;
  else if (step != SHARE_MOVE_STRAIGHT && options && options->keepOwner != 1)
    rest.mode = 0777;
  // An earlier try may have come as far as retiring the source. Once that is finished, there is
  // nothing left to copy.
  if (FinishRetiring(source, step == SHARE_MOVE_COPY ? "" : target, rest, record)) return 0;
  // For the staged steps a share that is at its target already is a success; the straight copy
  // gets the error below.
  if (source == target && step != SHARE_MOVE_STRAIGHT && IsFolder(target)) return 0;
  if (source == target || IsSameFolder(source, target)) return FAIL(kErrBadParameter, "%s moves nowhere", oldPath);
  // Placing alone copies nothing, so it has no clock, and MoveIntoPlace checks for that.
  if (step != SHARE_MOVE_PLACE) rest.clock.emplace();
  if (step == SHARE_MOVE_STRAIGHT) return CopyStraight(source, target, options, &rest);
  // Every step that gets here but placing makes the staged copy; SHARE_MOVE_COPY then ends below
  // without touching the target.
  if (step != SHARE_MOVE_PLACE && CopyToStaging(source, target, options, &rest) < 0)
    return FAILED("Failed to Copy share's data to @tmp: oldpath = %s , newpath = %s, errno=0x%X\n", oldPath, newPath,
                  TLIBCErrGet());
  if (step == SHARE_MOVE_COPY || MoveIntoPlace(source, target, rest, record) == 0) return 0;
  return FAILED("Failed to move share's data from @tmp: oldpath = %s , newpath = %s, errno=0x%X\n", oldPath, newPath,
                TLIBCErrGet());
}

// Just the pointer is captured, so the caller's record must outlive the move.
Record RecordOf(const TEBOSHARE_RECORD *record) {
  return {[=] { return record->leadsToNew(record->argument); }, [=] { return record->change(record->argument); }};
}

}  // namespace

int ShareMove(const char *oldPath, const char *newPath, int step, const TEBOCopyArgs *options) {
  const AsRoot root;
  return Move(oldPath, newPath, step, options);
}

// Runs both steps without options, which means that owners and lists are kept.
int ShareMoveWithRecord(const char *oldPath, const char *newPath, const TEBOSHARE_RECORD *record) {
  const AsRoot root;
  if (INVALID(!record)) return -1;
  const Record share = RecordOf(record);
  return Move(oldPath, newPath, SHARE_MOVE_BOTH, nullptr, &share);
}

// Called after a move that was cut off. It returns 0 once either the source or the copy is settled
// as the share's folder, and -1 when this can't be decided yet.
int ShareMoveFinish(const char *oldPath, const char *newPath, const TEBOSHARE_RECORD *record) {
  const AsRoot root;
  if (INVALID(!oldPath || !newPath || !record)) return -1;
  const std::string source = PlainPath(oldPath), target = PlainPath(newPath);
  const MoveLocks locks(source, target);
  if (locks.Code()) return FAIL(locks.Code(), "Others use %s or %s, errno=%m", source.c_str(), target.c_str());
  if (CheckVolume(source) < 0 && TLIBCErrGet() == kErrNoVolume) return -1;  // what is left is away, too
  const Record share = RecordOf(record);
  FinishRetiring(source, target, {}, &share);
  // The source is still on its way out and its copy can't be reached, so nothing may be thrown
  // away.
  if (IsLeaving(source)) return FAIL(kErrNoVolume, "%s waits for its copy at %s", oldPath, newPath);
  // When the record leads to the copy, or doesn't tell, the copy stays. Only behind this line is
  // the source known to be the share's folder.
  if (share.leadsToCopy() != 0) return 0;
  DiscardCopy(target, source);
  const KeepRecord keep;
  // The share is settled by now: leftovers on a volume that is away or read-only don't turn this
  // into a failure.
  if (CheckVolume(target) < 0) return 0;
  if (const auto staged = StagedCopy(target)) Discard(*staged);
  return 0;
}
