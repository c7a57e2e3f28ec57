#include "common/common.h"

#include <sys/file.h>
#include <tebosdk/ea.h>

#include <array>

#include "base/deadline.h"
#include "base/forks.h"
#include "common/copied_time.h"
#include "common/move_place.h"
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

// A file system of another type has no metadata.
static int KnownType(int type) { return type < 0 ? FS_OTHER : type; }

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

// The names in "@eaDir" that belong to a file: two streams, and the folder of what other programs keep of it.
static std::array<std::string, 3> NamesBeside(const std::string &file) {
  const auto stream = [&](const char *which) -> std::string {
    char path[PATH_MAX];
    return TEBOEAPathNoADFS(EA_LAYOUT_FILE, file.c_str(), which, path, sizeof path) == 0 ? BaseName(path) : "";
  };
  return {stream(EA_RESOURCE), stream(EA_STREAM), file};
}

static bool IsEmptied(const CopyJob &copy, const Spot &file) {
  struct stat status;
  const auto isEmpty = [&](int folder, const std::string &name) {
    return fstatat(folder, name.c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0 && S_ISREG(status.st_mode) &&
           !status.st_size;
  };
  if (IsAppleDouble(copy)) return isEmpty(file.folder, "._" + file.name);
  const Fd folder = OpenBelow(file.folder, "@eaDir");
  const auto names = NamesBeside(file.name);
  return folder && (isEmpty(folder.Get(), names[0]) || isEmpty(folder.Get(), names[1]));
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

// One's turn to give names in a folder's "@eaDir". Who keeps others waiting, or a file system without such locks, is passed over.
static Fd TakeTurn(const Fd &folder, int lock) {
  if (!folder) return Fd();
  Fd turn = KeptFromForks::Opened([&] { return Fd(openat(folder.Get(), ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC)); });
  for (Deadline end(1); turn && flock(turn.Get(), lock | LOCK_NB) != 0 && errno == EWOULDBLOCK && end.Sleep();) {
  }
  return turn;
}

static bool HasNamesBeside(const Spot &file) {
  const Fd folder = OpenBelow(file.folder, "@eaDir");
  const auto names = NamesBeside(file.name);
  return folder && std::any_of(names.begin(), names.end(), [&](const std::string &name) {
           return faccessat(folder.Get(), name.c_str(), F_OK, AT_SYMLINK_NOFOLLOW) == 0;
         });
}

bool CarryRenamed(const CopyJob &copy, const Spot &source, const struct stat &moved, const Spot &target) {
  if (copy.hasMetadata && HasNamesBeside(source)) TEBOEAMKDir(0, Spot{target.folder, "@eaDir", ""}.Reach().c_str());
  // Who replaces the file waits until all is there, or has been faster: then only the newer one's belongs there.
  Fd turn = TakeTurn(OpenBelow(target.folder, "@eaDir"), LOCK_SH);
  if (IsReplaced(copy, target, moved)) return RemoveMoved(copy, source, std::nullopt, target) == 0;
  const Carried metadata = CopyMetadata(copy, source, target, true);
  turn.Reset();
  TellOfCopy(copy, source, target, true);
  struct stat now;
  if (metadata != Carried::kNot || !target.Stat(&now) || IsReplaced(copy, target, moved)) return true;
  // Back to its metadata, which would go with the folder that it has left; first what of it has come along.
  const int code = MetadataErrorCode();
  TEBOEARename(target.Reach().c_str(), source.Reach().c_str(), copy.sourceType, &kNoIndex);
  if (RenameToNew(target.folder, target.name, source.folder, source.name) != 0)
    LOG(LOG_ERR, "[%s] is [%s] now, errno=%m", source.path.c_str(), target.path.c_str());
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

namespace {

// What belongs to a file that is to get a name. It waits under that of a draft in the same folder, and changes places with what
// belongs to an older file: back again, unless the new one gets the name.
class NewMetadata {
 public:
  NewMetadata(const CopyJob &copy, const Spot &source, const Spot &target, const std::string &draft)
      : copy_(copy), draft_{target.folder, draft, target.path} {
    EARemove(EA_LAYOUT_FOLDER, draft_.Reach().c_str());  // a killed process may have left some
    const bool isTooLong = IsAppleDouble(copy) && target.name.size() + 2 > NAME_MAX;  // then it tells so
    arrived_ = CopyMetadata(copy, source, Spot{target.folder, isTooLong ? target.name : draft, target.path});
    if (IsAppleDouble(copy) && !isTooLong) pairs_.push_back({target.folder, "._" + draft, "._" + target.name});
    folder_ = OpenBelow(target.folder, "@eaDir");
    turn_ = TakeTurn(folder_, LOCK_EX);
    const auto from = NamesBeside(draft), to = NamesBeside(target.name);
    for (size_t i = 0; folder_ && i < from.size(); i++) pairs_.push_back({folder_.Get(), from[i], to[i]});
  }

  ~NewMetadata() {
    const KeepRecord record;
    while (changed_ > 0) Change(pairs_[--changed_]);
    turn_.Reset();
    TEBOEARemove(draft_.Reach().c_str(), KnownType(copy_.targetType), &kNoIndex);
  }
  NewMetadata(const NewMetadata &) = delete;
  NewMetadata &operator=(const NewMetadata &) = delete;

  Carried Arrived() const { return arrived_; }

  // False with errno when something can't that the caller may touch.
  bool TakePlace() {
    for (; changed_ < pairs_.size(); changed_++) {
      if (Change(pairs_[changed_])) continue;
      if (!MayNotTouch(copy_, errno)) return false;
      arrived_ = Carried::kStays;
      break;
    }
    return true;
  }
  void Keep() { changed_ = 0; }

 private:
  struct Pair {
    int folder;
    std::string draft, target;
  };
  static bool Change(const Pair &pair) { return ChangePlaces(pair.folder, pair.draft, pair.target); }

  const CopyJob &copy_;
  const Spot draft_;
  Carried arrived_;
  Fd folder_, turn_;
  std::vector<Pair> pairs_;
  size_t changed_ = 0;  // so many of them have changed places
};

}  // namespace

int GiveNameWithMetadata(const CopyJob &copy, const Spot &source, const Spot &target, Draft &draft,
                         const std::function<int()> &giveName, Carried *arrived) {
  if (!MayHaveMetadata(copy, source) && !HasMetadataBeside(copy, target)) {
    const int named = giveName();
    *arrived = named == 1 ? CopyMetadata(copy, source, target) : Carried::kAll;  // whether the file is locked, at most
    if (*arrived != Carried::kNot) return named;
    return FAIL(MetadataErrorCode(), "[%s] stays: its metadata did not arrive", source.path.c_str());
  }
  if (draft.Beside().empty())
    return FAIL(TargetErrorCode(errno), "failed to name [%s] [(%d)%m]", target.path.c_str(), errno);
  NewMetadata metadata(copy, source, target, draft.Beside());
  struct stat status;
  if (metadata.Arrived() == Carried::kNot)
    return FAIL(MetadataErrorCode(), "[%s] stays: its metadata did not arrive", source.path.c_str());
  // Who has moved it meanwhile has taken its metadata along.
  if (!source.Stat(&status) && copy.tree && copy.tree->isInUse) return 0;
  if (!source.Stat(&status)) return FAIL(kErrVanished, "[%s] has gone while it was copied", source.path.c_str());
  if (!metadata.TakePlace())
    return FAIL(TargetErrorCode(errno), "[%s] stays: its metadata can't follow (%d)%m", source.path.c_str(), errno);
  const int named = giveName();
  if (named == 1) metadata.Keep();
  *arrived = metadata.Arrived();
  return named;
}
