#include "common/common.h"

#include <sys/file.h>
#include <tebosdk/ea.h>

#include "base/deadline.h"
#include "base/forks.h"
#include "common/copied_time.h"
#include "common/tell_indexes.h"
#include "copy/copy_internal.h"

// On ext4 the Apple file server keeps Finder info in an attribute of the file itself; elsewhere it looks beside the file.
static bool HasFinderInfo(const CopyJob &copy, const Spot &source) {
  TEBOEA_ADOUBLE adouble = {};
  return copy.sourceType == FS_EXT4 && copy.targetType != FS_EXT4 &&
         TEBOEAFileEAAdoubleRead(source.Reach().c_str(), &adouble) == 0;
}

bool HasMetadataBeside(const CopyJob &copy, const Spot &file) {
  struct stat status;
  return copy.hasMetadata && (fstatat(file.folder, "@eaDir", &status, AT_SYMLINK_NOFOLLOW) == 0 ||
                              fstatat(file.folder, ("._" + file.name).c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0);
}

bool MayHaveMetadata(const CopyJob &copy, const Spot &source) {
  return (copy.hasMetadata && copy.sourceType == FS_HFSPLUS) || HasMetadataBeside(copy, source) ||
         HasFinderInfo(copy, source);
}

// What TEBOEACopyEx() and TEBOEACopyLock() answer.
enum { kIsSpoiled = -2, kNameTooLong = -3, kNowhereToKeep = -4, kKnowsNone = -2 };

Indexes IndexesOf(const CopyJob &copy) {
  const Indexes wanted{copy.belowShare != 0, copy.options->eaMode != 1};
  if (!copy.tree) return wanted;
  // To ask for each file would take longer than its copy: the top folders tell, but that of homes, some of which are indexed.
  std::optional<Indexes> &known = copy.tree->indexes;
  if (!known) {
    const KeepRecord record;
    known = {false, false};
    for (const std::string &top : {copy.tree->source, copy.tree->target}) {
      const Heap<char> path(realpath(top.c_str(), nullptr)), folder(realpath(FolderOf(top).c_str(), nullptr));
      if (!path && !folder) continue;
      // A source that was renamed is no longer there.
      const std::string real = path ? path.get() : folder.get() + ('/' + std::string(BaseName(top)));
      if (TEBOFileIndexIsEnabled(real.c_str())) known->files = true;
      if (strcasestr(real.c_str(), "/homes") || TEBOIndexIsEnabled(real.c_str(), nullptr)) known->media = true;
    }
  }
  return {wanted.files && known->files, wanted.media && known->media};
}

// A file system of another type has no metadata.
static int KnownType(int type) { return type < 0 ? FS_OTHER : type; }

void TellOfCopy(const CopyJob &copy, const Spot &source, const Spot &target, bool renamed) {
  const Indexes indexes = IndexesOf(copy);
  const std::string from = source.Reach(), to = target.Reach();
  // That of a copied source goes with it, when all is on the disk. Then the index still hears of a move.
  const bool moved = copy.options->move && !renamed && !copy.tree;
  TellIndexes(from.c_str(), to.c_str(), renamed, {indexes.files, indexes.media && !moved});
  if (moved) TellIndexes(from.c_str(), to.c_str(), true, {false, indexes.media});
}

// Whether a call has failed for users who may not touch metadata: no reason to refuse them a file.
static bool MayNotTouch(const CopyJob &copy, int error) {
  return geteuid() != 0 && !copy.leaves && (error == EACCES || error == EPERM);
}

Carried CopyMetadata(const CopyJob &copy, const Spot &source, const Spot &target, bool renamed) {
  if (!copy.hasMetadata && !HasFinderInfo(copy, source)) return Carried::kAll;
  const int fromType = KnownType(copy.sourceType), toType = KnownType(copy.targetType);
  const std::string from = source.Reach(), to = target.Reach();
  const int result = TEBOEACopyEx(from.c_str(), to.c_str(), renamed, copy.SourceGoes() || copy.options->eaOption,
                                  fromType, toType, 0, 0, copy.steps ? copy.steps->CopyEA : nullptr);
  const int error = errno;
  if (result >= 0) return Carried::kAll;
  if (result == kNowhereToKeep) {  // or none that could be lost
    const bool isNone =
        renamed || !copy.SourceGoes() || TEBOEACopyLock(from.c_str(), to.c_str(), fromType, toType) == kKnowsNone;
    return isNone ? Carried::kAll : Carried::kNot;
  }
  if (MayNotTouch(copy, error)) {
    LOG(LOG_WARNING, "The metadata of [%s] stays: the caller may not touch it", source.path.c_str());
    return Carried::kStays;
  }
  // A remote place may take no such files.
  const bool isRefused = copy.targetType == FS_GVFS && MetadataErrorCode() == kErrCopy;
  return !copy.SourceGoes() && (result == kNameTooLong || result == kIsSpoiled || isRefused) ? Carried::kAll
                                                                                             : Carried::kNot;
}

static bool IsAppleDouble(const CopyJob &copy) { return copy.targetType == FS_VFAT || copy.targetType == FS_NTFS; }

static std::string StreamName(const std::string &file, const char *stream) {
  char path[PATH_MAX];
  return TEBOEAPathNoADFS(EA_LAYOUT_FILE, file.c_str(), stream, path, sizeof path) == 0 ? BaseName(path) : "";
}

static bool IsEmptied(const CopyJob &copy, const Spot &file) {
  struct stat status;
  const auto isEmpty = [&](int folder, const std::string &name) {
    return fstatat(folder, name.c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0 && S_ISREG(status.st_mode) &&
           !status.st_size;
  };
  if (IsAppleDouble(copy)) return isEmpty(file.folder, "._" + file.name);
  const Fd folder = OpenBelow(file.folder, "@eaDir");
  return folder && (isEmpty(folder.Get(), StreamName(file.name, EA_RESOURCE)) ||
                    isEmpty(folder.Get(), StreamName(file.name, EA_STREAM)));
}

bool BringLostMetadata(const CopyJob &copy, const Spot &source, const Spot &target) {
  struct stat from, kept;
  if (copy.options->overwrite != 0 || !HasMetadataBeside(copy, source) || !IsEmptied(copy, target) ||
      !source.Stat(&from) || !target.Stat(&kept) || !S_ISREG(from.st_mode) || !S_ISREG(kept.st_mode) ||
      from.st_size != kept.st_size || !HasSameTime(from.st_mtim, kept.st_mtim))
    return true;
  if (CopyMetadata(copy, source, target) != Carried::kNot) return true;
  return FAIL(MetadataErrorCode(), "The metadata of [%s] did not arrive", source.path.c_str()), false;
}

// One's turn to give names there. Who keeps others waiting, or a file system without such locks, is passed over.
static Fd TakeTurn(int folder, int lock) {
  Fd turn = KeptFromForks::Opened([&] { return Fd(openat(folder, ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC)); });
  for (Deadline end(1); turn && flock(turn.Get(), lock | LOCK_NB) != 0 && errno == EWOULDBLOCK && end.Sleep();) {
  }
  return turn;
}

// To its metadata, which would go with the folder that it has left; first what of it has come along.
static void GoBack(const CopyJob &copy, const Spot &source, const Spot &target) {
  constexpr TEBO_EA_INDEX kNone = {};
  TEBOEARename(target.Reach().c_str(), source.Reach().c_str(), copy.sourceType, &kNone);
  if (RenameToNew(target.folder, target.name, source.folder, source.name) != 0)
    LOG(LOG_ERR, "[%s] is [%s] now, errno=%m", source.path.c_str(), target.path.c_str());
}

bool CarryRenamed(const CopyJob &copy, const Spot &source, const struct stat &moved, const Spot &target) {
  const std::string beside = Spot{target.folder, "@eaDir", ""}.Reach();
  const bool isMade = faccessat(source.folder, "@eaDir", F_OK, AT_SYMLINK_NOFOLLOW) == 0 &&
                      faccessat(target.folder, "@eaDir", F_OK, AT_SYMLINK_NOFOLLOW) != 0 &&
                      TEBOEAMKDir(0, beside.c_str()) == 0;
  // Who replaces the file waits until all is there, or has been faster: then only the newer one's belongs there.
  const Fd folder = OpenBelow(target.folder, "@eaDir");
  Fd turn = folder ? TakeTurn(folder.Get(), LOCK_SH) : Fd();
  if (IsReplaced(copy, target, moved)) return RemoveMoved(copy, source, std::nullopt, target) == 0;
  const Carried metadata = CopyMetadata(copy, source, target, true);
  turn.Reset();
  if (isMade) EARemoveEADir(beside.c_str());
  TellOfCopy(copy, source, target, true);
  struct stat now;
  if (metadata != Carried::kNot || !target.Stat(&now) || IsReplaced(copy, target, moved)) return true;
  const int code = MetadataErrorCode();
  GoBack(copy, source, target);
  return FAIL(code, "[%s] stays: its metadata can't go along", source.path.c_str()), false;
}

// Two names in a folder, either of which may be free, change places.
static bool ChangePlaces(int folder, const std::string &one, const std::string &other) {
  const auto rename = [&](const std::string &from, const std::string &to) {
    return RenameToNew(folder, from, folder, to);
  };
  if (renameat2(folder, one.c_str(), folder, other.c_str(), RENAME_EXCHANGE) == 0) return true;
  // One is free, or the file system can't do that.
  if (rename(other, one) == 0) return true;
  if (errno == ENOENT) return rename(one, other) == 0 || errno == ENOENT;
  if (errno != EEXIST) return false;
  const std::string aside = MakeBeside([&](const char *free) { return rename(other, free); });
  if (aside.empty()) return false;
  if (rename(one, other) == 0) return rename(aside, one) == 0;
  const int saved = errno;
  rename(aside, other);
  return errno = saved, false;
}

NewMetadata::NewMetadata(const CopyJob &copy, const Spot &source, const Spot &target, const std::string &draft)
    : copy_(copy), draft_{target.folder, draft, target.path} {
  EARemove(EA_LAYOUT_FOLDER, draft_.Reach().c_str());  // a killed process may have left some
  // Then it tells so.
  const bool isTooLong = IsAppleDouble(copy) && target.name.size() + 2 > NAME_MAX;
  arrived_ = CopyMetadata(copy, source, Spot{target.folder, isTooLong ? target.name : draft, target.path});
  if (IsAppleDouble(copy) && !isTooLong) names_.push_back({target.folder, "._" + draft, "._" + target.name});
  folder_ = OpenBelow(target.folder, "@eaDir");
  if (!folder_) return;
  turn_ = TakeTurn(folder_.Get(), LOCK_EX);
  for (const char *stream : {EA_RESOURCE, EA_STREAM})
    names_.push_back({folder_.Get(), StreamName(draft, stream), StreamName(target.name, stream)});
  names_.push_back({folder_.Get(), draft, target.name});
}

bool NewMetadata::TakePlace() {
  for (; inPlace_ < names_.size(); inPlace_++) {
    const auto &[folder, draft, name] = names_[inPlace_];
    if (ChangePlaces(folder, draft, name)) continue;
    if (!MayNotTouch(copy_, errno)) return false;
    arrived_ = Carried::kStays;
    break;
  }
  return true;
}

NewMetadata::~NewMetadata() {
  const KeepRecord record;
  constexpr TEBO_EA_INDEX kNone = {};
  while (inPlace_ > 0) {
    const auto &[folder, draft, name] = names_[--inPlace_];
    ChangePlaces(folder, draft, name);
  }
  turn_.Reset();
  TEBOEARemove(draft_.Reach().c_str(), KnownType(copy_.targetType), &kNone);
}
