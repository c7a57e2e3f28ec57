// Stands in for the firmware's library of service shares.
#include <dirent.h>
#include <limits.h>
#include <tebosdk/steps/share.h>
#include <tebosdk/volume.h>

#include "base/as_root.h"
#include "base/change.h"
#include "share/change_share.h"
#include "teboshare.h"

namespace {

// "share.NAME" in it tells the old folder of a share that moves, and the new one: where to look for what a killed process has left.
// Its mover has it locked.
constexpr char kMoves[] = "/usr/tebo/etc/share_moves", kNote[] = "share.";

// Homes are found by links, which lead nowhere while the library moves them itself.
constexpr const char *kHomes[] = {"/var/services/homes", "/var/services/dirhomes"};

std::string NoteOf(const char *share) { return std::string(kMoves) + '/' + kNote + share; }
std::string DraftOf(const char *link) { return std::string(link) + ".moved"; }

// While its disk is away, the folder is one that a job has made.
bool IsThere(const std::string &folder) {
  struct stat status;
  VOLUME_PATH_INFO path;
  MOUNT_VOL_INFO volume;
  return lstat(folder.c_str(), &status) == 0 && S_ISDIR(status.st_mode) &&
         VolumePathParseEx(folder.c_str(), &path) == 0 && TEBOMountVolInfoGet(path.root, &volume) == 0;
}

struct Moving {
  std::string name, old, target;
  int code = 0;  // why its record, or Samba, doesn't follow
};

std::vector<const char *> LinksTo(const std::string &folder) {
  std::vector<const char *> links;
  for (const char *link : kHomes) {
    char place[PATH_MAX] = "";
    if (readlink(link, place, sizeof place - 1) > 0 && folder == place) links.push_back(link);
  }
  return links;
}

int MakeLinks(const Moving &share) {
  for (const char *link : LinksTo(share.old)) {
    unlink(DraftOf(link).c_str());
    if (symlink(share.target.c_str(), DraftOf(link).c_str()) != 0) return RECORD(kErrWrite);
  }
  return 0;
}

int PlaceLinks(const Moving &share) {
  for (const char *link : LinksTo(share.old))
    if (rename(DraftOf(link).c_str(), link) != 0) return -1;
  fsync(Open("/var/services", O_RDONLY | O_DIRECTORY).Get());
  return 0;
}

int HasMoved(void *share) { return HasShare(static_cast<Moving *>(share)->target); }

int ChangeRecord(void *argument) {
  Moving &share = *static_cast<Moving *>(argument);
  const auto change = [&](TEBOSHARE &moved) { moved.szPath = share.target.c_str(); };
  share.code = MakeLinks(share) < 0 || ChangeShare(share.name, share.old, change) < 0 ? TLIBCErrGet() : 0;
  const int hasMoved = HasMoved(argument);  // also a change that fails may have been made
  return hasMoved == 1 && PlaceLinks(share) < 0 ? -1 : hasMoved;
}

TEBOSHARE_RECORD RecordOf(Moving *share) { return {HasMoved, ChangeRecord, share}; }

// Puts in order what a process has left that was killed. What can't be done now, as a disk is away, the next one tries again.
void Finish(const std::string &note, Moving share) {
  if (HasMoved(&share) == 1 && (MakeLinks(share) < 0 || PlaceLinks(share) < 0)) return;
  const TEBOSHARE_RECORD record = RecordOf(&share);
  if (ShareMoveFinish(share.old.c_str(), share.target.c_str(), &record) == 0) unlink(note.c_str());
}

void FinishMoves() {
  const std::unique_ptr<DIR, int (*)(DIR *)> moves(opendir(kMoves), closedir);
  while (const dirent *entry = moves ? readdir(moves.get()) : nullptr) {
    if (!std::string_view(entry->d_name).starts_with(kNote)) continue;
    const std::string name = entry->d_name + strlen(kNote), note = NoteOf(name.c_str());
    const ChangeLock lock(note, 0);
    const std::string text = lock.Code() ? "" : ReadFile(note).value_or("");
    const auto lines = Split(std::string_view(text), "\n");
    if (lines.size() > 1) Finish(note, {name, std::string(lines[0]), std::string(lines[1])});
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
  std::string target = volume;
  while (target.ends_with('/')) target.pop_back();
  target += std::string("/") + share->szName;
  const std::string old = share->szPath;
  if (!IsThere(old)) return RECORD(kErrNotFound);
  if (target == old) return 0;
  if (const int isTaken = HasShare(target)) return isTaken < 0 ? -1 : int{RECORD(kErrShareExists)};
  const std::string note = NoteOf(share->szName);
  if (mkdir(kMoves, 0700) != 0 && errno != EEXIST) return RECORD(kErrWrite);
  const ChangeLock lock(note, 0);
  if (lock.Code()) return RECORD(lock.Code());
  // An earlier move may still wait for a disk.
  rename(note.c_str(), (note + Format(".%lld", static_cast<long long>(time(nullptr)))).c_str());
  if (const int code = ReplaceFile(note, old + '\n' + target, 0600)) return RECORD(code);
  Moving moving = {share->szName, old, target};
  const TEBOSHARE_RECORD record = RecordOf(&moving);
  const int result = ShareMoveWithRecord(old.c_str(), target.c_str(), &record);
  const int code = result < 0 ? TLIBCErrGet() : moving.code;
  Finish(note, moving);
  return code ? int{RECORD(code)} : 0;
}
