#include "common/common.h"

#include "common/retire.h"

#include <linux/magic.h>
#include <sys/statfs.h>
#include <tebosdk/ea.h>
#include <tebosdk/share.h>

#include "common/draft.h"
#include "common/folders.h"
#include "common/kernel/nfs_server.h"
#include "common/move_place.h"
#include "common/take_apart.h"
#include "common/tree.h"
#include "common/volumes/folder_clients.h"

namespace {

constexpr char kLeaving[] = "@leaving_", kCarried[] = "carried", kRecorded[] = "recorded", kLate[] = ".late";

// A folder that has left its name. Its new one, which only root makes and no share can have, tells its copy, its mode, and since
// when the copy has all of it.
struct Leaving {
  std::string path, copy;
  mode_t mode;
  std::optional<CopyClock> carried = {};
  bool isRecorded = false;
};

std::string LeavingPrefix(const std::string &folder) {
  const size_t name = folder.rfind('/') + 1;
  return folder.substr(0, name) + kLeaving + folder.substr(name) + '.';
}

// "12-1798470000-123456789": on new disks the first folder always has the same inode, but it was made at another time.
std::string NameOfCopy(const std::string &copy) {
  std::string name = IdentityOf(copy);
  std::replace_if(
      name.begin(), name.end(), [](char letter) { return letter == ' ' || letter == '.'; }, '-');
  return name;
}

// Older versions told the inode alone.
bool IsCopyOf(const Leaving &leaving, const std::string &copy) {
  return (NameOfCopy(copy) + '-').starts_with(leaving.copy + '-');
}

// FAT gives folders other inodes after each start: nobody knows a copy there.
bool IsOnFat(const std::string &copy) {
  constexpr uint32_t kExFat = 0x2011BAB0;
  struct statfs status;
  if (statfs(copy.c_str(), &status) != 0) return false;
  const auto type = static_cast<uint32_t>(status.f_type);
  return type == MSDOS_SUPER_MAGIC || type == kExFat;
}

// Reads "@leaving_web.COPY.MODE", perhaps with ".carried.TIME" or ".recorded.TIME".
std::optional<Leaving> ReadLeaving(const std::string &path, const std::string &prefix) {
  if (!path.starts_with(prefix)) return std::nullopt;
  const auto parts = Split(std::string_view(path).substr(prefix.size()), ".");
  const auto mode = parts.size() > 1 ? ParseNumber<mode_t>(parts[1], 8) : std::nullopt;
  if (!mode) return std::nullopt;
  Leaving found = {path, std::string(parts[0]), *mode};
  if (parts.size() == 2) return found;
  found.isRecorded = parts[2] == kRecorded;
  if (!found.isRecorded && parts[2] != kCarried) return std::nullopt;
  // Older versions told no time.
  found.carried = CopyClock::From(parts.size() > 3 ? ParseNumber<int64_t>(parts[3]).value_or(0) : INT64_MAX);
  return found;
}

std::vector<Leaving> FindLeaving(const std::string &folder) {
  const std::string prefix = LeavingPrefix(folder), above = prefix.substr(0, prefix.rfind('/') + 1);
  const Fd entries = Open(above.c_str(), O_RDONLY | O_DIRECTORY);
  std::vector<Leaving> all;
  for (const FolderEntry &entry : ListFolder(entries.Get()).value_or(std::vector<FolderEntry>())) {
    std::string path = above + entry.name;
    if (path.ends_with(kLate)) path.resize(path.size() - strlen(kLate));  // the folder itself may be gone
    if (auto found = ReadLeaving(path, prefix)) all.push_back(std::move(*found));
  }
  return all;
}

// On the disk before anything else changes.
bool Rename(const std::string &folder, const std::string &path) {
  if (RenameToNew(AT_FDCWD, folder, AT_FDCWD, path) != 0)
    return LOG(LOG_ERR, "Failed to rename %s to %s, errno=%m", folder.c_str(), path.c_str()), false;
  TEBOEARename(folder.c_str(), path.c_str(), -1, &kNoIndex);
  IsSynced(path.substr(0, path.rfind('/') + 1));
  return true;
}

void GiveNameBack(const Leaving &leaving, const std::string &folder) {
  const KeepRecord keep;
  chmod(leaving.path.c_str(), leaving.mode);
  PutBack(leaving.path, folder);
}

// What can't go along gets a name beside the old place that people see.
void Show(const std::string &folder, mode_t mode, const std::string &place) {
  if (!IsFolder(folder)) return;
  const std::string shown = SetAside(folder, place);
  chmod(shown.c_str(), mode);
  LOG(LOG_WARNING, "A part of %s that has not moved is in %s", place.c_str(), shown.c_str());
}

// Older versions have deleted it there, and may have been killed.
void RemoveTrash(const std::string &folder) {
  char path[PATH_MAX];
  if (TEBOShareTmpPathGet(folder.c_str(), path, sizeof path) < 0) return;
  const Fd tmp = Open(path, O_RDONLY | O_DIRECTORY | O_NOFOLLOW);
  for (const FolderEntry &entry : ListFolder(tmp.Get()).value_or(std::vector<FolderEntry>()))
    if (entry.name.starts_with(kLeaving)) RemoveTree(tmp.Get(), entry.name);
}

// Has the copy get the rest of a folder that has the name `now`.
int CarryLast(const std::string &folder, const std::string &now, const std::string &copy, Rest *last) {
  if (EndClients(folder, now) && CarryRest(now, copy, *last)) return 0;
  return FAIL(kErrCopy, "%s stays: its copy is not whole", folder.c_str());
}

int NoteCarried(Leaving *leaving, int64_t since, bool isRecorded) {
  const std::string path =
      leaving->path + Format(".%s.%lld", isRecorded ? kRecorded : kCarried, static_cast<long long>(since));
  if (!Rename(leaving->path, path)) return RECORD(kErrMove);
  leaving->path = path;
  return 0;
}

int ChangeRecord(const std::string &folder, const std::string &copy, Rest *last, const Follow &follow) {
  last->others.emplace();
  if (!follow) return 0;
  GiveRights(folder, copy, *last);
  return follow(true) == 1 ? 0 : FAILED("Nothing leads to %s", copy.c_str());
}

void UseCopy(const std::string &folder, const Leaving &leaving, const std::string &copy, const Rest &rest) {
  const KeepRecord keep;
  if (IsFolder(folder)) LOG(LOG_WARNING, "%s is at %s now: what has its name is another", folder.c_str(), copy.c_str());
  OpenCopy(leaving.path, copy, rest);
  RemoveCopied(leaving.path, leaving.mode, folder, copy, rest);
  RemoveTrash(folder);
}

}  // namespace

void PutBack(const std::string &aside, const std::string &path) {
  const KeepRecord keep;
  std::string other;
  int result;
  while ((result = RenameToNew(AT_FDCWD, aside, AT_FDCWD, path)) != 0 && errno == EEXIST &&
         MakeWay(path, aside, &other) == 0) {
  }
  if (result == 0)
    TEBOEARename(aside.c_str(), path.c_str(), -1, &kNoIndex);
  else
    LOG(LOG_ERR, "%s is in %s now, errno=%m", path.c_str(), aside.c_str());
  ForgetUsedExports();  // NFS clients were refused meanwhile
}

void RemoveCopied(const std::string &folder, mode_t mode, const std::string &place, const std::string &copy,
                  const Rest &rest) {
  const KeepRecord keep;
  const std::string late = folder + kLate;
  Rest last = rest;
  last.clock->StopNoting();  // the copy is in use
  if (TakeApart(folder, late, copy, mode, *last.clock))
    TEBOEARemove(folder.c_str(), -1, nullptr);
  else
    Show(folder, mode, place);
  if (!IsFolder(late)) return;
  if (EndClients(late, late) && CarryRest(late, copy, last) && RemoveTree(late) == 0)
    TEBOEARemove(late.c_str(), -1, &kNoIndex);
  else
    Show(late, mode, place);
}

int Retire(const std::string &folder, const std::string &copy, const Rest &rest, const Follow &follow) {
  struct stat status {};
  const bool isGone = lstat(folder.c_str(), &status) != 0 && errno == ENOENT;  // then the copy is all there is
  if (!isGone && !IsFolder(copy)) return FAIL(kErrCopy, "%s stays: there is no copy, errno=%m", folder.c_str());
  if (!isGone && JudgeMounts(folder) < 0) return -1;
  const mode_t mode = status.st_mode & 07777;
  Leaving leaving = {LeavingPrefix(folder) + Format("%s.%o", NameOfCopy(copy).c_str(), mode), "", mode};
  Rest last = rest;
  last.isLast = true;
  if (isGone || !Rename(folder, leaving.path)) {  // on a disk that can only be read it stays
    if (!isGone && CarryLast(folder, folder, copy, &last) < 0) return -1;
    if (ChangeRecord(folder, copy, &last, follow) < 0) return -1;
    return OpenCopy(folder, copy, last), 0;
  }
  if (!last.mode) last.mode = mode;
  chmod(leaving.path.c_str(), 0);  // nor can processes that have it open make files there
  if (CarryLast(folder, leaving.path, copy, &last) < 0 ||
      NoteCarried(&leaving, last.clock->Since(), follow != nullptr) < 0 ||
      ChangeRecord(leaving.path, copy, &last, follow) < 0) {
    if (!follow || follow(false) == 0) GiveNameBack(leaving, folder);
    return -1;
  }
  UseCopy(folder, leaving, copy, last);
  return 0;
}

bool FinishRetiring(const std::string &folder, const std::string &copy, Rest rest, const Follow &follow) {
  bool isDone = false;
  rest.isLast = true;
  rest.others = CopyClock::From(0);  // a killed process may have let them in, nobody knows when
  for (const Leaving &leaving : FindLeaving(folder)) {
    const bool isWhole = !leaving.carried || (leaving.isRecorded && follow && follow(false) == 0);
    if (isWhole) {
      GiveNameBack(leaving, folder);
    } else if (IsOnFat(copy)) {
      for (const char *part : {"", kLate}) Show(leaving.path + part, leaving.mode, folder);
    } else if (IsCopyOf(leaving, copy) && (!follow || follow(true) == 1)) {
      Rest last = rest;
      last.clock = leaving.carried;
      if (!last.mode) last.mode = leaving.mode;
      UseCopy(folder, leaving, copy, last);
      isDone = true;
    }
  }
  return isDone;
}

bool IsLeaving(const std::string &folder) { return !FindLeaving(folder).empty(); }
