// Stands in for the firmware's library of service shares.
#include <dirent.h>
#include <limits.h>
#include <tebosdk/copy.h>

#include "base/as_root.h"
#include "base/change.h"
#include "share/change_share.h"
#include "teboshare.h"

namespace {

// "share.NAME" in it is the note of a share that is leaving its folder: the old path, the new one, and when the folder was made. Its
// mover has it locked.
constexpr char kMoves[] = "/usr/tebo/etc/share_moves", kNote[] = "share.";

std::string NoteOf(const char *share) { return std::string(kMoves) + '/' + kNote + share; }

bool IsFolder(const std::string &path) {
  struct stat status;
  return lstat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode);
}

// No other folder that somebody makes in its place has the same time. "" where the file system doesn't know.
std::string MadeAt(const std::string &folder) {
  struct statx status {};
  if (statx(AT_FDCWD, folder.c_str(), AT_SYMLINK_NOFOLLOW, STATX_BTIME, &status) != 0 ||
      !(status.stx_mask & STATX_BTIME))
    return {};
  return Format("%lld.%09u", static_cast<long long>(status.stx_btime.tv_sec), status.stx_btime.tv_nsec);
}

// Whether a folder is still the one that was made then.
bool IsThere(const std::string &folder, const std::string &made) {
  return IsFolder(folder) && (made.empty() || MadeAt(folder) == made);
}

// Whether the old folder was given up, on a volume that is there, and the new one is open: its copy counts.
bool IsMoved(const std::string &old, const std::string &target) {
  struct stat system, volume, share;
  return stat("/", &system) == 0 && stat(old.substr(0, old.rfind('/')).c_str(), &volume) == 0 &&
         volume.st_dev != system.st_dev && lstat(old.c_str(), &share) != 0 && errno == ENOENT &&
         lstat(target.c_str(), &share) == 0 && S_ISDIR(share.st_mode) && share.st_mode & S_IRWXU;
}

// Homes are found by a link, which leads nowhere while the library moves them itself.
bool FollowWithLinks(const std::string &old, const std::string &target) {
  for (const std::string link : {"/var/services/homes", "/var/services/dirhomes"}) {
    char place[PATH_MAX] = "";
    const std::string draft = link + ".moved";
    if (readlink(link.c_str(), place, sizeof place - 1) < 0 || old != place) continue;
    unlink(draft.c_str());
    if (symlink(target.c_str(), draft.c_str()) != 0 || rename(draft.c_str(), link.c_str()) != 0) return false;
  }
  return true;
}

// The folder, then what leads to it. All of it may have been done before, by a process that was killed and has left its note:
// without one, what lies at the target is another's.
int Move(const std::string &name, const std::string &old, const std::string &target, bool isNoted) {
  constexpr TEBOCopyArgs kAsItIs = {.keepOwner = 1, .copyACL = 1};
  if (ShareMove(old.c_str(), target.c_str(), SHARE_MOVE_BOTH, &kAsItIs) < 0 && !(isNoted && IsMoved(old, target)))
    return -1;
  const int changed = ChangeShare(name, old, [&](TEBOSHARE &moved) { moved.szPath = target.c_str(); });
  if (changed < 0 && TLIBCErrGet() != kErrNoSuchShare) return -1;
  if (!FollowWithLinks(old, target)) return RECORD(kErrWrite);
  return changed < 0 ? int{RECORD(kErrNoSuchShare)} : 0;
}

// The note stays as long as the share may have no folder.
int MoveNoted(const std::string &note, const std::string &name, const std::string &old, const std::string &target,
              const std::string &made) {
  const int result = Move(name, old, target, true);
  if (result == 0 || TLIBCErrGet() == kErrNoSuchShare || IsThere(old, made)) unlink(note.c_str());
  return result;
}

// A job that began with "mkdir -p" while the share was away finds its folder beside it.
bool MakeWay(const std::string &old) {
  const std::string beside = old + Format(".%lld", static_cast<long long>(time(nullptr)));
  return renameat2(AT_FDCWD, old.c_str(), AT_FDCWD, beside.c_str(), RENAME_NOREPLACE) == 0 || errno == ENOENT;
}

// What killed processes have left. What can't be finished now, as a disk is away, the next one tries again.
void FinishMoves() {
  const std::unique_ptr<DIR, int (*)(DIR *)> moves(opendir(kMoves), closedir);
  while (const dirent *entry = moves ? readdir(moves.get()) : nullptr) {
    if (!std::string_view(entry->d_name).starts_with(kNote)) continue;
    const std::string name = entry->d_name + strlen(kNote), note = NoteOf(name.c_str());
    const ChangeLock lock(note, 0);
    const std::string text = lock.Code() ? "" : ReadFile(note).value_or("");
    const auto lines = Split(std::string_view(text), "\n");
    if (lines.size() < 2) continue;
    const std::string old(lines[0]), target(lines[1]), made(lines.size() > 2 ? lines[2] : "");
    if (IsThere(old, made))
      unlink(note.c_str());
    else if (MakeWay(old))
      MoveNoted(note, name, old, target, made);
  }
}

}  // namespace

int TEBOShareDefaultShareCreate(const char *name, const char *path) {
  if (!name || !BlTLIBIsShareName(name) || !path || *path != '/') return RECORD(TLIBC_ERR_BAD_PARAMETER);
  return ChangeShares([&](TEBOSHARE_DB *db) -> int {
    TEBOSHARE *found = nullptr;
    const bool exists = TEBOShareDBGet(db, name, &found) == 0;
    const Heap<TEBOSHARE> old(found);
    // The process that made the share may have been killed before it told Samba.
    if (exists) return TEBOShareDBDump(db) < 0 ? -1 : int{RECORD(kErrShareExists)};
    if (TEBOShareSetDestFolder(path, 1, 0777) < 0) return -1;
    const TEBOSHARE share = {.szName = name, .szPath = path, .szReadWrite = "@administrators", .browseable = 1};
    if (TEBOShareDBSet(db, nullptr, &share) < 0) return -1;
    if (TEBOShareDBDump(db) == 0) return 0;
    const int code = TLIBCErrGet();
    TEBOShareDBDelete(db, name);
    return RECORD(code);
  });
}

int TEBOShareMove(const char *name, const char *volume, uint32_t, uint32_t) {
  const AsRoot root;
  TEBOSHARE *found = nullptr;
  if (!name || !volume) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  FinishMoves();
  if (TEBOShareGet(name, &found) < 0) return -1;
  const Heap<TEBOSHARE> share(found);
  if (share->status & SHARE_ENCRYPTED) return RECORD(kErrEncryptedShare);
  const std::string old = share->szPath, target = std::string(volume) + '/' + share->szName;
  if (target == old) return IsFolder(old) ? 0 : int{RECORD(kErrNotFound)};
  const std::string note = NoteOf(share->szName);
  if (mkdir(kMoves, 0700) != 0 && errno != EEXIST) return RECORD(kErrWrite);
  const ChangeLock lock(note, 0);
  if (lock.Code()) return RECORD(lock.Code());
  if (!IsFolder(old)) return Move(share->szName, old, target, false);  // an earlier note may tell where it is
  const std::string made = MadeAt(old);
  if (const int code = ReplaceFile(note, old + '\n' + target + '\n' + made, 0600)) return RECORD(code);
  return MoveNoted(note, share->szName, old, target, made);
}
