/*
 * Judges whether a folder may move to a place, and clears that place without losing what a user
 * has there. JudgeMove and JudgeMounts only look. MarkCopy writes the identity of the source to
 * the copy, and IsUnfinishedCopy compares it with the source as it is now; MakeWay and DiscardCopy
 * delete a full folder only where the two agree. Anything else gets another name from SetAside.
 * FinishCopy ends this by removing the mark.
 */
#include "common/common.h"

#include "common/moves/move_place.h"

#include <sys/xattr.h>
#include <tebosdk/share.h>

#include "common/background.h"
#include "common/draft.h"
#include "common/folders.h"
#include "common/kernel/mounts.h"
#include "common/tree.h"
#include "common/volumes/mapped_share.h"

namespace {

// Only root can set and read such a mark. Where a file system has none, a copy is kept like anything else.
constexpr char kCopyMark[] = "trusted.tebo.copy-of";

struct Move {
  std::string_view folder, place;
  int code;
  std::string share;
};

// When /volume1/web moves to /volume2/web, a share at /volume1/web itself may go along unless it
// is encrypted, but one at /volume1/web/a or /volume2/web is in the way. The first such share ends
// the search and gives its name to the message.
int JudgeShare(const TEBOSHARE *share, void *argument) {
  Move &move = *static_cast<Move *>(argument);
  const bool isMoving = share->szPath == move.folder, isBelow = IsAtOrBelow(share->szPath, move.folder);
  if (isBelow && share->status & SHARE_ENCRYPTED)
    move.code = kErrEncryptedShare;
  else if (!isMoving && (isBelow || IsAtOrBelow(share->szPath, move.place)))
    move.code = kErrShareExists;
  if (move.code) move.share = share->szName;
  return move.code ? SHARE_STOP : SHARE_SKIP;
}

}  // namespace

// The folder above is opened first, and then the kernel is asked where it really is:
// "/volume1/../etc/x" opens /etc and is refused. The buffer holds the seven letters compared and a
// final zero.
PlaceOnVolume::PlaceOnVolume(std::string path) {
  path.resize(WithoutSlash(path).size());
  const size_t start = path.rfind('/') + 1;
  name = path.substr(start);
  Fd above = Open(path.substr(0, start).c_str(), O_PATH | O_DIRECTORY);
  char place[sizeof "/volume"] = "";  // its beginning is enough
  if (path.starts_with("/volume") && IsEntryName(name) && above &&
      readlink(Format("/proc/self/fd/%d", above.Get()).c_str(), place, sizeof place - 1) > 0 &&
      strcmp(place, "/volume") == 0)
    folder = std::move(above);
}

// Only what is above the last name is resolved, so a link in that place keeps its own name. Where
// the folder above is missing, the same is done one level up: "/volume1/new//web/" becomes
// "/volume1/new/web" before "new" exists.
std::string PlainPath(std::string path) {
  while (path.size() > 1 && (path.ends_with('/') || path.ends_with("/."))) path.pop_back();
  if (!path.starts_with('/') || path == "/") return path;
  const size_t name = path.rfind('/') + 1;
  std::string above = path.substr(0, name);
  const Heap<char> folder(realpath(above.c_str(), nullptr));
  above = folder ? folder.get() : PlainPath(above);  // it may be yet to come
  return (above == "/" ? "" : above) + "/" + path.substr(name);
}

int JudgeMove(const std::string &folder, const std::string &place, Place caller) {
  if (access(kShareDb, F_OK) != 0 && errno == ENOENT) return 0;  // there are no shares yet
  Move move = {folder, place, 0, {}};
  const TEBOSHARE_FILTER filter = {JudgeShare, &move};
  StringList none;
  if (TLIBShareEnum(&none.get, &filter) < 0) {
    LogLineWithRecord(LOG_ERR, caller.file, caller.line, "Failed to look for shares at %s", place.c_str());
    return -1;
  }
  if (!move.code) return 0;
  return FAIL_AT(caller, move.code, "%s can't move to %s: %s is %s", folder.c_str(), place.c_str(), move.share.c_str(),
                 move.code == kErrShareExists ? "in the way" : "encrypted");
}

int JudgeMounts(const std::string &folder, Place caller) {
  // Mounts are compared by resolved path. A folder that can't be resolved has none in it, but an
  // unreadable list of mounts stops the move.
  const Heap<char> path(realpath(folder.c_str(), nullptr));
  const auto mounts = ReadMounts(caller);
  if (!mounts) return -1;
  for (const Mount &mount : *mounts)
    if (path && mount.path != path.get() && mount.IsBelow(path.get()))
      return FAIL_AT(caller, kErrMove, "%s stays: %s is mounted in it", folder.c_str(), mount.path.c_str());
  return 0;
}

std::string IdentityOf(const std::string &folder) {
  struct statx status;
  if (statx(AT_FDCWD, folder.c_str(), AT_SYMLINK_NOFOLLOW, STATX_INO | STATX_BTIME, &status) != 0) return {};
  return Format("%llu %lld.%09u", static_cast<unsigned long long>(status.stx_ino),
                static_cast<long long>(status.stx_btime.tv_sec), status.stx_btime.tv_nsec);
}

void MarkCopy(const std::string &copy, const std::string &folder) {
  const std::string identity = IdentityOf(folder);
  lsetxattr(copy.c_str(), kCopyMark, identity.data(), identity.size(), 0);
}

bool HasCopyMark(const std::string &copy) { return lgetxattr(copy.c_str(), kCopyMark, nullptr, 0) >= 0; }

bool IsUnfinishedCopy(const std::string &place, const std::string &folder) {
  char mark[64];
  const ssize_t length = lgetxattr(place.c_str(), kCopyMark, mark, sizeof mark);
  // Without its source a copy is never unfinished: IdentityOf gives "" then, which no mark of some
  // length equals. So it isn't deleted when it may be all that is left.
  return length > 0 && std::string_view(mark, static_cast<size_t>(length)) == IdentityOf(folder);
}

void FinishCopy(const std::string &copy) { lremovexattr(copy.c_str(), kCopyMark); }

void DiscardCopy(const std::string &place, const std::string &folder) {
  const KeepRecord keep;
  char trash[PATH_MAX];
  // The rename frees the place at once; the slow deletion follows, and the metadata goes only when
  // the whole tree is gone.
  if (IsUnfinishedCopy(place, folder) && TEBOShareMove2Tmp(place.c_str(), trash, sizeof trash) == 0)
    InBackground([&] {
      if (RemoveTree(trash) == 0) TEBOEARemove(trash, -1, nullptr);
    });
}

// Where homes.1734562000 is taken, homes.1734562001 is next, for up to 100 names; another error
// ends this at once. If only the metadata can't follow, the new name is still returned, as the
// folder is there already.
std::string SetAside(const std::string &folder, const std::string &path) {
  for (time_t mark = time(nullptr), last = mark + 100; mark < last; mark++) {
    const std::string aside = Format("%s.%lld", path.c_str(), static_cast<long long>(mark));
    if (RenameToNew(AT_FDCWD, folder, AT_FDCWD, aside) == 0) {
      if (TEBOEARename(folder.c_str(), aside.c_str(), -1, &kNoIndex) < 0)
        FAILED_BY("Failed to move the metadata of %s to %s", folder.c_str(), aside.c_str());
      return aside;
    }
    if (errno != EEXIST) break;
  }
  return {};
}

int MakeWay(const std::string &place, const std::string &folder, std::string *aside, Place caller) {
  aside->clear();
  struct stat status;
  if (lstat(place.c_str(), &status) != 0 && errno == ENOENT) return 0;
  // From here each step takes only what the one before has left: rmdir fails on a folder that
  // holds anything, and only a marked copy of this very folder is deleted with its contents.
  if (rmdir(place.c_str()) == 0) return 0;  // it was empty
  if (IsUnfinishedCopy(place, folder)) {
    if (RemoveTree(place, caller) < 0) return -1;
    TEBOEARemove(place.c_str(), -1, nullptr);
    return 0;
  }
  *aside = SetAside(place, place);
  if (aside->empty())
    return FAIL_AT(caller, errno == EROFS ? kErrReadOnly : kErrMove, "Failed to rename %s, errno=%m", place.c_str());
  LogLine(LOG_WARNING, caller.file, caller.line, "What was at %s is at %s now", place.c_str(), aside->c_str());
  return 0;
}
