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

bool MayHaveMetadata(const CopyJob &copy, const Spot &source) {
  return copy.hasMetadata || HasFinderInfo(copy, source);
}

bool HasMetadataBeside(const CopyJob &copy, const Spot &file) {
  struct stat status;
  return copy.hasMetadata && (fstatat(file.folder, "@eaDir", &status, AT_SYMLINK_NOFOLLOW) == 0 ||
                              fstatat(file.folder, ("._" + file.name).c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0);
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

Carried CopyMetadata(const CopyJob &copy, const Spot &source, const Spot &target, bool renamed) {
  if (!MayHaveMetadata(copy, source)) return Carried::kAll;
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
  if (geteuid() != 0 && !copy.leaves && (error == EACCES || error == EPERM)) {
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
static Fd TakeTurn(int folder) {
  Fd turn = KeptFromForks::Opened([&] { return Fd(openat(folder, ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC)); });
  for (Deadline end(1); turn && flock(turn.Get(), LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK && end.Sleep();) {
  }
  return turn;
}

// What was there goes, also when nothing takes its place.
static bool TakeName(int folder, const std::string &from, const std::string &to) {
  if (renameat(folder, from.c_str(), folder, to.c_str()) == 0) return true;
  return errno == ENOENT && (unlinkat(folder, to.c_str(), 0) == 0 || errno == ENOENT);
}

NewMetadata::NewMetadata(const CopyJob &copy, const Spot &source, const Spot &target, const std::string &draft)
    : copy_(copy), target_(target), draft_(draft) {
  // Then it tells so, and does nothing.
  const bool isTooLong = IsAppleDouble(copy) && target.name.size() + 2 > NAME_MAX;
  arrived_ = CopyMetadata(copy, source, Spot{target.folder, isTooLong ? target.name : draft, target.path});
  folder_ = OpenBelow(target.folder, "@eaDir");
  if (folder_) turn_ = TakeTurn(folder_.Get());
}

bool NewMetadata::Follow() {
  followed_ = !IsAppleDouble(copy_) || TakeName(target_.folder, "._" + draft_, "._" + target_.name);
  if (folder_) {
    const int folder = folder_.Get();
    for (const char *stream : {EA_RESOURCE, EA_STREAM})
      followed_ &= TakeName(folder, StreamName(draft_, stream), StreamName(target_.name, stream));
    EARemove(EA_LAYOUT_FOLDER, target_.Reach().c_str());
    followed_ &= RenameToNew(folder, draft_, folder, target_.name) == 0 || errno == ENOENT;
  }
  return followed_;
}

NewMetadata::~NewMetadata() {
  const KeepRecord record;
  constexpr TEBO_EA_INDEX kNone = {};
  turn_.Reset();
  if (!followed_ || !hasFile_)
    TEBOEARemove(Spot{target_.folder, followed_ ? target_.name : draft_, ""}.Reach().c_str(),
                 KnownType(copy_.targetType), &kNone);
  else if (folder_)
    EARemoveEADir(Spot{target_.folder, "@eaDir", ""}.Reach().c_str());
}
