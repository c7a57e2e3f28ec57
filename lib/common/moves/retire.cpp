#include "common/common.h"

#include "common/moves/retire.h"

#include <tebosdk/ea.h>
#include <tebosdk/share.h>

#include "base/change.h"
#include "common/draft.h"
#include "common/folders.h"
#include "common/kernel/nfs_server.h"
#include "common/moves/leaving.h"
#include "common/moves/move_place.h"
#include "common/moves/take_apart.h"
#include "common/tree.h"
#include "common/volumes/folder_clients.h"

namespace {

// The folder itself. What a link leads to that has its place, or that is the share, is neither opened nor closed.
Fd OpenItself(const std::string &folder) { return Open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW); }

// On a USB disk everybody can give somebody's folder such a name. Only a move leaves its owner no rights at all.
void GiveModeBack(const Leaving &leaving) {
  const Fd folder = OpenItself(leaving.path);
  struct stat status;
  if (folder && fstat(folder.Get(), &status) == 0 && !(status.st_mode & S_IRWXU)) fchmod(folder.Get(), leaving.mode);
}

void GiveNameBack(const Leaving &leaving) {
  const KeepRecord keep;
  GiveModeBack(leaving);
  PutBack(leaving.path, leaving.folder);
}

// What is left of it gets a name beside its old place that people see.
void Show(const Leaving &leaving) {
  for (const std::string &part : {leaving.path, leaving.path + kLate}) {
    if (!IsFolder(part)) continue;
    const std::string shown = SetAside(part, leaving.folder);
    fchmod(OpenItself(shown).Get(), leaving.mode);
    LOG(LOG_WARNING, "A part of %s that has not moved is in %s", leaving.folder.c_str(), shown.c_str());
  }
}

// Older versions have deleted it there, and may have been killed.
void RemoveTrash(const std::string &folder) {
  char path[PATH_MAX];
  if (TEBOShareTmpPathGet(folder.c_str(), path, sizeof path) < 0) return;
  const Fd tmp = Open(path, O_RDONLY | O_DIRECTORY | O_NOFOLLOW);
  for (const FolderEntry &entry : ListFolder(tmp.Get()).value_or(std::vector<FolderEntry>()))
    if (entry.name.starts_with(kLeaving)) RemoveTree(tmp.Get(), entry.name);
}

// The copy gets the rest: the end of step 2.
int CarryLast(Leaving *leaving, const std::string &copy, Rest *rest) {
  rest->isLast = true;
  if (!EndClients(leaving->folder, leaving->path) || !CarryRest(leaving->path, copy, *rest))
    return FAIL(kErrCopy, "%s stays: its copy is not whole", leaving->folder.c_str());
  leaving->carried = rest->clock;
  return leaving->HasLeft() && !NoteInName(leaving) ? int{RECORD(kErrMove)} : 0;
}

// Step 3, for a folder that is at `now`, or gone.
int UseCopy(const std::string &now, const std::string &copy, Rest *rest, const Record *record) {
  if (!rest->others) {
    // What the move has copied last must be older. Files have the time of the last tick, or one in units of up to two seconds.
    struct stat status;
    const bool isCoarse = stat(copy.c_str(), &status) == 0 && status.st_ctim.tv_nsec == 0;
    Pause(isCoarse ? 2'020'000 : 20'000);
    rest->others.emplace();
  }
  GiveRights(now, copy, *rest);
  if (record && record->leadsToCopy() != 1 && record->change() != 1) return FAILED("Nothing leads to %s", copy.c_str());
  OpenCopy(now, copy, *rest);
  return 0;
}

// Step 4. On a disk that can only be read it stays.
void Remove(Leaving leaving, const std::string &copy, Rest rest) {
  const KeepRecord keep;
  if (leaving.isRecorded || !leaving.HasLeft()) {
    leaving.isRecorded = false;  // whatever a record tells later, it may be half deleted
    if (!NoteInName(&leaving)) return;
  }
  const std::string &folder = leaving.folder, late = leaving.path + kLate;
  if (IsFolder(folder)) LOG(LOG_WARNING, "%s is at %s now: what has its name is another", folder.c_str(), copy.c_str());
  rest.clock->StopNoting();  // the copy is in use
  if (TakeApart(leaving.path, late, copy, *rest.clock)) TEBOEARemove(leaving.path.c_str(), -1, nullptr);
  const bool isLate(OpenItself(late));
  if (isLate && EndClients(late, late) && CarryRest(late, copy, rest) && RemoveTree(late) == 0)
    TEBOEARemove(late.c_str(), -1, &kNoIndex);
  Show(leaving);
  RemoveTrash(folder);
  IsSynced(folder.substr(0, folder.rfind('/') + 1));  // who knows of it forgets it now
}

}  // namespace

int Retire(const std::string &folder, const std::string &copy, Rest rest, const Record *record) {
  struct stat status;
  if (lstat(folder.c_str(), &status) != 0 && errno == ENOENT) return UseCopy(folder, copy, &rest, record);
  if (!IsFolder(copy)) return FAIL(kErrCopy, "%s stays: there is no copy, errno=%m", folder.c_str());
  if (JudgeMounts(folder) < 0) return -1;
  Leaving leaving = BeforeLeaving(folder, copy, status.st_mode & 07777);
  leaving.isRecorded = record != nullptr;
  if (!rest.mode) rest.mode = leaving.mode;
  const bool needsName = record && record->leadsToName;
  if (!needsName && NoteInName(&leaving))
    fchmod(OpenItself(leaving.path).Get(), 0);  // nor can processes that have it open make files there
  if (CarryLast(&leaving, copy, &rest) < 0 || UseCopy(leaving.path, copy, &rest, record) < 0) {
    if (leaving.HasLeft() && (!record || record->leadsToCopy() == 0)) GiveNameBack(leaving);
    return -1;
  }
  Remove(leaving, copy, rest);
  return 0;
}

bool FinishRetiring(const std::string &folder, const std::string &copy, const Rest &rest, const Record *record) {
  const int leadsToCopy = record ? record->leadsToCopy() : 1;
  if (leadsToCopy < 0) return false;  // nobody can tell which of them counts
  bool isDone = false;
  for (const Leaving &leaving : FindLeaving(folder)) {
    if (!leaving.carried || (leaving.isRecorded && leadsToCopy == 0)) {
      GiveNameBack(leaving);
    } else if (leadsToCopy == 0 /* any more */ || IsOnFat(copy)) {
      Show(leaving);
    } else if (IsCopyOf(leaving, copy)) {
      Rest last = rest;
      last.isLast = true;
      last.clock = leaving.carried;
      last.others = CopyClock::From(0);  // a killed process may have let them in, nobody knows when
      if (!last.mode) last.mode = leaving.mode;
      if (UseCopy(leaving.path, copy, &last, record) < 0) continue;
      Remove(leaving, copy, last);
      isDone = true;
    }
  }
  return isDone;
}

bool IsLeaving(const std::string &folder) { return !FindLeaving(folder).empty(); }

void GiveNamesBack(const std::string &volume) {
  const KeepRecord keep;
  for (const Leaving &leaving : FindUncopied(volume)) {
    const ChangeLock lock(leaving.folder, 0);  // its mover may be alive
    if (lock.Code()) continue;
    GiveModeBack(leaving);
    if (RenameToNew(AT_FDCWD, leaving.path, AT_FDCWD, leaving.folder) == 0)
      TEBOEARename(leaving.path.c_str(), leaving.folder.c_str(), -1, &kNoIndex);
  }
}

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
