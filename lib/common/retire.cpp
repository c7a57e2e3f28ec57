#include "common/common.h"

#include "common/retire.h"

#include <tebosdk/ea.h>
#include <tebosdk/share.h>

#include "common/draft.h"
#include "common/folders.h"
#include "common/kernel/nfs_server.h"
#include "common/leaving.h"
#include "common/move_place.h"
#include "common/take_apart.h"
#include "common/tree.h"
#include "common/volumes/folder_clients.h"

namespace {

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
  IsSynced(folder.substr(0, folder.rfind('/') + 1));  // who knows of it forgets it now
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

int CarryLast(const std::string &folder, const std::string &now, const std::string &copy, Rest *last) {
  if (EndClients(folder, now) && CarryRest(now, copy, *last)) return 0;
  return FAIL(kErrCopy, "%s stays: its copy is not whole", folder.c_str());
}

void LetGo(const std::string &folder, const std::string &copy, Rest last) {
  const KeepRecord keep;
  struct stat status;
  if (lstat(folder.c_str(), &status) != 0) return;
  auto leaving = Leave(folder, copy, status.st_mode & 07777);
  if (!leaving || NoteCarried(&*leaving, last.clock->Since(), false) < 0) return;
  last.others.emplace();
  UseCopy(folder, *leaving, copy, last);
}

int Retire(const std::string &folder, const std::string &copy, const Rest &rest, const Follow &follow) {
  struct stat status {};
  const bool isGone = lstat(folder.c_str(), &status) != 0 && errno == ENOENT;  // then the copy is all there is
  if (!isGone && !IsFolder(copy)) return FAIL(kErrCopy, "%s stays: there is no copy, errno=%m", folder.c_str());
  if (!isGone && JudgeMounts(folder) < 0) return -1;
  const mode_t mode = status.st_mode & 07777;
  Rest last = rest;
  last.isLast = true;
  auto leaving = isGone ? std::nullopt : Leave(folder, copy, mode);
  if (!leaving) {  // it stays where it is
    if (!isGone && CarryLast(folder, folder, copy, &last) < 0) return -1;
    if (ChangeRecord(folder, copy, &last, follow) < 0) return -1;
    return OpenCopy(folder, copy, last), 0;
  }
  if (!last.mode) last.mode = mode;
  chmod(leaving->path.c_str(), 0);  // nor can processes that have it open make files there
  if (CarryLast(folder, leaving->path, copy, &last) < 0 ||
      NoteCarried(&*leaving, last.clock->Since(), follow != nullptr) < 0 ||
      ChangeRecord(leaving->path, copy, &last, follow) < 0) {
    if (!follow || follow(false) == 0) GiveNameBack(*leaving, folder);
    return -1;
  }
  UseCopy(folder, *leaving, copy, last);
  return 0;
}

bool FinishRetiring(const std::string &folder, const std::string &copy, Rest rest, const Follow &follow) {
  const int follows = follow ? follow(false) : 1;
  if (follows < 0) return false;  // nobody can tell which of them counts
  bool isDone = false;
  rest.isLast = true;
  rest.others = CopyClock::From(0);  // a killed process may have let them in, nobody knows when
  for (const Leaving &leaving : FindLeaving(folder)) {
    if (!leaving.carried || (leaving.isRecorded && follows == 0)) {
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
