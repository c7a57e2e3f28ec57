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

bool LeadsTo(const Spot &source, const Spot &target) {
  struct stat link, end, there;
  return source.Stat(&link) && S_ISLNK(link.st_mode) && source.Stat(&end, 0) && target.Stat(&there) &&
         end.st_dev == there.st_dev && end.st_ino == there.st_ino;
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
  if (copy.targetType == FS_VFAT || copy.targetType == FS_UNKNOWN /* as exFAT */)  // which leave out dots at the end
    copy.into->ours.insert(target.name.substr(0, target.name.find_last_not_of('.') + 1));
}

int NameIsTaken(const Spot &source, Place caller) {
  return FAIL_AT(caller, kErrExists, "[%s] stays: another one has taken its name", source.path.c_str());
}

int KeepTarget(const CopyJob &copy, const Spot &source, const Spot &target) {
  if (!BringLostMetadata(copy, source, target)) return -1;
  return copy.options->overwrite == -1 ? RECORD(kErrTargetExists) : 0;
}

int FindFreeName(const CopyJob &copy, const Spot &source, Spot *target) {
  if (!copy.options->newName) return KeepTarget(copy, source, *target);
  char name[PATH_MAX];
  struct stat status;
  if (copy.options->newName(target->path.c_str(), name, sizeof name) != 0 || lstat(name, &status) == 0)
    return RECORD(kErrExists);
  if (FolderOf(name) != FolderOf(target->path)) return *target = Named(name), 1;
  target->path = name;
  target->name = BaseName(name);
  return 1;
}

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
  if (LeadsTo(source, *target)) return NameIsTaken(source);
  Claim(copy, *target, true);
  return 1;
}
