#include "common/common.h"

#include <tebosdk/ea.h>

#include "common/moves/move_place.h"
#include "copy/copy_internal.h"

namespace {

int RenameFailed(const Spot &source, const Spot &target) {
  const int code = errno == EROFS ? kErrPermission : TargetErrorCode(errno, kErrVanished);
  return FAIL(code, "rename [%s] to [%s] fail (%d)%m", source.path.c_str(), target.path.c_str(), errno);
}

// Nothing is renamed from one subvolume to another.
bool IsOnSameVolume(const Spot &a, const Spot &b) {
  struct stat one, other;
  return fstatat(a.folder, ".", &one, 0) == 0 && fstatat(b.folder, ".", &other, 0) == 0 && one.st_dev == other.st_dev;
}

int Finish(const CopyJob &copy, const Spot &target) {
  struct stat status;
  if (!target.Stat(&status))
    return FAIL(SourceErrorCode(errno), "failed to get size of [%s], reason=[(%d)%m]", target.path.c_str(), errno);
  if (!copy.options->keepOwner) SetOwner(copy, status, target.folder, target.name.c_str());
  copy.Progress(static_cast<uint64_t>(status.st_size), 0);
  return 0;
}

// Whether the caller can take away again what lies beside a file. Else both of its names would stay, and whoever changes the tags of
// one file would change another's.
bool MayTakeAway(const Spot &file) {
  struct stat status;
  if (geteuid() == 0 || fstatat(file.folder, "@eaDir", &status, AT_SYMLINK_NOFOLLOW) != 0) return true;
  return !(status.st_mode & S_ISVTX) && faccessat(file.folder, "@eaDir", W_OK, AT_EACCESS) == 0;
}

bool SyncVolume(const Spot &spot) {
  const Fd folder(openat(spot.folder, ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  return folder && syncfs(folder.Get()) == 0;
}

// For btrfs, before the first names are removed: when it syncs the folder in which that was done, and the power goes, the second ones
// are lost, too. Not so when they went by way of another folder.
void TakeFirstNamesAway(const CopyJob &copy, const Spot &source, const Spot &aside) {
  struct stat newer;
  if (source.Stat(&newer)) return;
  const Fd from = OpenBelow(source.folder, "@eaDir"), to = OpenBelow(aside.folder, "@eaDir");
  const auto names = NamesBeside(source.name), others = NamesBeside(aside.name);
  for (size_t i = 0; from && to && i < names.size(); i++)
    renameat(from.Get(), names[i].c_str(), to.Get(), others[i].c_str());
  TEBOEARemove(aside.Reach().c_str(), copy.targetType, &kNoIndex);
}

// The file that is replaced couldn't come back: what belongs to the new one is there before, by second names, and the first ones go
// last.
int ReplaceWithMetadata(CopyJob copy, const Spot &source, const struct stat &moved, const Spot &target) {
  copy.links = MayTakeAway(source) && MayTakeAway(target);
  const auto rename = [&]() -> int {
    if (IsReplaced(copy, source, moved)) return FAIL(kErrVanished, "[%s] is another one now", source.path.c_str());
    const bool isReady = copy.links || SyncVolume(target);
    return isReady && renameat(source.folder, source.name.c_str(), target.folder, target.name.c_str()) == 0
               ? 1
               : RenameFailed(source, target);
  };
  Draft name(target.folder, target.name);  // which only lends its own
  Carried metadata;
  if (const int named = GiveNameWithMetadata(copy, source, target, name, rename, &metadata); named < 1) return named;
  TellOfCopy(copy, source, target, true);
  if (metadata == Carried::kAll) {
    if (copy.links && copy.sourceType == FS_BTRFS)
      TakeFirstNamesAway(copy, source, {target.folder, name.Beside(), target.path});
    RemoveMetadata(copy, source);
  }
  return Finish(copy, target);
}

}  // namespace

// Takes the place of what has the name.
static int Replace(const CopyJob &copy, const Spot &source, const struct stat &moved, const Spot &target) {
  const bool isOtherCase = IsOtherCase(source.folder, source.name, target.folder, target.name);  // of its own name
  if (!isOtherCase && IsSame(source, target))
    return KeepTarget(copy, source, target);  // by another one: both would stay
  if (!isOtherCase && copy.options->overwrite != 1 && !IsCutOff(copy, source, target)) {
    Spot free{target.folder, target.name, target.path};
    const int found = FindFreeName(copy, source, &free);
    return found < 1 ? found : MoveByRename(copy, source, free);
  }
  if (LeadsTo(source, target)) return 1;
  Claim(copy, target, true);
  if (!isOtherCase && (HasMetadataBeside(copy, source) || HasMetadataBeside(copy, target)))
    return ReplaceWithMetadata(copy, source, moved, target);
  if (RenameOver(source.folder, source.name, target.folder, target.name) != 0) return RenameFailed(source, target);
  return CarryRenamed(copy, source, moved, target) ? Finish(copy, target) : -1;
}

int MoveByRename(CopyJob copy, const Spot &source, const Spot &target) {
  copy.targetType = copy.sourceType;
  struct stat moved {};
  source.Stat(&moved);
  if (RenameToNew(source.folder, source.name, target.folder, target.name) == 0) {
    Claim(copy, target, false);
    return CarryRenamed(copy, source, moved, target) ? Finish(copy, target) : -1;
  }
  if (errno == EXDEV || errno == EINVAL) return 1;  // EINVAL: FAT can't hold the name as it is
  if (errno != EEXIST) return RenameFailed(source, target);
  if (!IsOnSameVolume(source, target)) return 1;
  return IsTaken(copy, target) ? NameIsTaken(source) : Replace(copy, source, moved, target);
}
