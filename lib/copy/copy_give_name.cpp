#include "common/common.h"

#include <sys/file.h>
#include <tebosdk/ea.h>

#include "base/deadline.h"
#include "base/forks.h"
#include "common/moves/move_place.h"
#include "copy/copy_internal.h"

// Metadata has names of its own, and no file system changes several names in one step. Of two orders each has its use:
//
//   - A file that is renamed to a free name goes first, and its metadata follows: for most files, which have none, all is done then.
//     Where it can't follow, the file has its old name again.
//   - What is copied, or takes another file's place, gets its name last: that other one couldn't come back. Whoever is killed before
//     leaves the source, and the next try finds all of it.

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
  if (IsReplaced(copy, target, moved)) return RemoveMetadata(copy, source), true;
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
    TEBOEARemove(draft_.Reach().c_str(), copy.targetType, &kNoIndex);  // a killed process may have left some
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
    TEBOEARemove(draft_.Reach().c_str(), copy_.targetType, &kNoIndex);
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
    *arrived = Carried::kAll;
    const int named = giveName();
    if (named == 1) CopyMetadata(copy, source, target);  // whether the file is locked, at most
    return named;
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
