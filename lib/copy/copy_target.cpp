#include "common/common.h"

#include <tebosdk/ea.h>

#include "common/copied_time.h"
#include "copy/copy_internal.h"

Spot Named(const std::string &path) {
  const size_t end = path.find_last_not_of('/') + 1, name = path.rfind('/', end ? end - 1 : 0) + 1;
  Fd folder = Open(FolderOf(path).c_str(), O_PATH | O_DIRECTORY);
  if (!folder) return {AT_FDCWD, path, path};
  const int number = folder.Get();
  return {number, end ? path.substr(name, end - name) : ".", path, std::move(folder)};
}

bool IsSame(const Spot &a, const Spot &b, int flags) {
  struct stat one, other;
  return a.Stat(&one, flags) && b.Stat(&other, flags) && one.st_dev == other.st_dev && one.st_ino == other.st_ino;
}

bool IsTaken(const CopyJob &copy, const Spot &target) {
  if (!copy.into || copy.into->isNew) return copy.into;
  if (copy.into->ours.contains(target.name)) return true;
  if (copy.into->old.contains(target.name)) return false;
  const std::string listed = NameInFolder(target.folder, target.name);
  return listed.empty() || copy.into->ours.contains(listed);
}

void Claim(const CopyJob &copy, const Spot &target, bool exists) {
  if (!copy.into || copy.into->isNew) return;
  if (exists && !copy.into->old.contains(target.name)) copy.into->ours.insert(NameInFolder(target.folder, target.name));
  copy.into->ours.insert(target.name);
  if (copy.targetType == FS_VFAT)  // which leaves out dots at the end
    copy.into->ours.insert(target.name.substr(0, target.name.find_last_not_of('.') + 1));
}

int NameIsTaken(const Spot &source, Place caller) {
  return FAIL_AT(caller, kErrExists, "[%s] stays: another one has taken its name", source.path.c_str());
}

// A free name for what must not replace another one. 1, 0 when none is wanted and the other one stays, -1.
static int FindFreeName(const CopyJob &copy, const Spot &source, Spot *target) {
  if (!copy.options->newName) return BringLostMetadata(copy, source, *target) ? KeepTarget(copy) : -1;
  char name[PATH_MAX];
  struct stat status;
  if (copy.options->newName(target->path.c_str(), name, sizeof name) != 0 || lstat(name, &status) == 0)
    return RECORD(kErrExists);
  if (FolderOf(name) != FolderOf(target->path)) return *target = Named(name), 1;
  target->path = name;
  target->name = BaseName(name);
  return 1;
}

int KeepTarget(const CopyJob &copy) { return copy.options->overwrite == -1 ? RECORD(kErrTargetExists) : 0; }

bool IsCutOff(const CopyJob &copy, const Spot &source, const Spot &target) {
  struct stat from, piece;
  const int links = source.IsNamed() ? 0 : AT_SYMLINK_NOFOLLOW;
  if (copy.options->overwrite != 0 || copy.options->newName || !target.Stat(&piece) || !source.Stat(&from, links) ||
      !S_ISREG(piece.st_mode) || !S_ISREG(from.st_mode) || piece.st_size >= from.st_size ||
      !HasSameTime(from.st_mtim, piece.st_mtim))
    return false;
  const Fd whole = OpenWithoutWaiting(source.folder, source.name.c_str(), O_RDONLY | (links ? O_NOFOLLOW : 0));
  const Fd begun = OpenWithoutWaiting(target.folder, target.name.c_str(), O_RDONLY | O_NOFOLLOW);
  std::string one(1 << 18, '\0'), other = one;
  for (off_t at = 0; whole && begun && !copy.Cancelled();) {
    const ssize_t count = TEMP_FAILURE_RETRY(pread(begun.Get(), one.data(), one.size(), at));
    if (count == 0) return at == piece.st_size;
    if (count < 0 || pread(whole.Get(), other.data(), static_cast<size_t>(count), at) != count ||
        memcmp(one.data(), other.data(), static_cast<size_t>(count)) != 0)
      return false;
    at += count;
  }
  return false;
}

// 1 when it must be copied.
static int RenameFailed(const Spot &source, const Spot &target) {
  if (errno == EXDEV || errno == EINVAL) return 1;  // EINVAL: FAT can't hold the name as it is
  const int code = errno == EROFS ? kErrPermission : TargetErrorCode(errno, kErrVanished);
  return FAIL(code, "rename [%s] to [%s] fail (%d)%m", source.path.c_str(), target.path.c_str(), errno);
}

static int EndMove(const CopyJob &copy, const Spot &target) {
  struct stat status;
  if (!target.Stat(&status))
    return FAIL(SourceErrorCode(errno), "failed to get size of [%s], reason=[(%d)%m]", target.path.c_str(), errno);
  if (!copy.options->keepOwner) SetOwner(copy, status, target.folder, target.name.c_str());
  copy.Progress(static_cast<uint64_t>(status.st_size), 0);
  return 0;
}

// The old file couldn't come back: a copy of what belongs to the new one is there before, and the source's goes last.
static int ReplaceWithMetadata(const CopyJob &copy, const Spot &source, const struct stat &moved, const Spot &target) {
  Draft draft(target.folder, target.name);  // which only lends its name
  if (!draft || draft.Beside().empty()) return RenameFailed(source, target);
  NewMetadata metadata(copy, source, target, draft.Beside());
  if (metadata.Arrived() == Carried::kNot)
    return FAIL(MetadataErrorCode(), "[%s] stays: its metadata can't go along", source.path.c_str());
  if (!metadata.TakePlace()) return RenameFailed(source, target);
  if (IsReplaced(copy, source, moved)) return FAIL(kErrVanished, "[%s] is another one now", source.path.c_str());
  if (renameat(source.folder, source.name.c_str(), target.folder, target.name.c_str()) != 0)
    return RenameFailed(source, target);
  metadata.Keep();
  TellOfCopy(copy, source, target, true);
  if (EndMove(copy, target) < 0) return -1;
  return metadata.Arrived() == Carried::kAll ? RemoveMoved(copy, source, std::nullopt, target) : 0;
}

int MoveByRename(CopyJob copy, const Spot &source, const Spot &target) {
  copy.targetType = copy.sourceType;
  bool exists = false;
  struct stat moved {};
  source.Stat(&moved);
  if (RenameToNew(source.folder, source.name, target.folder, target.name) != 0) {
    if (errno != EEXIST) return RenameFailed(source, target);
    if (IsTaken(copy, target)) return NameIsTaken(source);
    exists = true;
  }
  if (exists && !IsOtherCase(source.folder, source.name, target.folder, target.name)) {
    const bool isItself = IsSame(source, target);  // by the same name or another one: both would stay
    if (isItself || (copy.options->overwrite != 1 && !IsCutOff(copy, source, target))) {
      Spot free{target.folder, target.name, target.path};
      const int found = isItself ? KeepTarget(copy) : FindFreeName(copy, source, &free);
      return found < 1 ? found : MoveByRename(copy, source, free);
    }
    if (HasMetadataBeside(copy, source) || HasMetadataBeside(copy, target)) {
      Claim(copy, target, true);
      return ReplaceWithMetadata(copy, source, moved, target);
    }
  }
  Claim(copy, target, exists);
  if (exists && RenameOver(source.folder, source.name, target.folder, target.name) != 0)
    return RenameFailed(source, target);
  return CarryRenamed(copy, source, moved, target) ? EndMove(copy, target) : -1;
}

int ChooseTarget(const CopyJob &copy, const Spot &source, const struct stat &from, Spot *target, struct stat *old) {
  const TEBOCopyArgs &options = *copy.options;
  *old = {};
  if (copy.into && copy.into->isNew) return 1;
  if (!target->Stat(old)) return *old = {}, Claim(copy, *target, false), 1;
  if (IsTaken(copy, *target)) return NameIsTaken(source);
  struct stat end {};
  if (copy.targetType != FS_GVFS && target->Stat(&end, 0) && end.st_dev == from.st_dev && end.st_ino == from.st_ino)
    return 0;
  if (options.overwrite != 1 && !IsCutOff(copy, source, *target)) {
    const int found = FindFreeName(copy, source, target);
    if (found < 1) return found;
    *old = {};
    return Claim(copy, *target, false), 1;
  }
  // A link that the caller names is followed. One that lies in a folder is replaced: it must not lead out of there.
  if (const Heap<char> linked(S_ISLNK(old->st_mode) && !copy.tree ? realpath(target->Reach().c_str(), nullptr)
                                                                  : nullptr);
      linked) {
    *target = Named(linked.get());
    *old = end;
  }
  if (S_ISDIR(old->st_mode)) return FAIL(kErrIsFolder, "[%s] is a folder", target->path.c_str());
  if (!S_ISREG(old->st_mode) && !S_ISLNK(old->st_mode) && (old->st_mode & S_IFMT) != (from.st_mode & S_IFMT))
    return FAIL(kErrStep, "open dst: [%s] is not a regular file", target->path.c_str());
  Claim(copy, *target, true);
  return 1;
}
