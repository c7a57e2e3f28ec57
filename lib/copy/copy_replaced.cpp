#include "common/common.h"

#include <sys/file.h>
#include <tebosdk/ea.h>

#include "base/deadline.h"
#include "base/forks.h"
#include "copy/copy_internal.h"

// One's turn to replace files in a folder. Who keeps others waiting, or a file system without such locks, is passed over.
static Fd TakeTurn(int folder) {
  Fd turn = KeptFromForks::Opened([&] { return Fd(openat(folder, ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC)); });
  for (Deadline end(1); turn && flock(turn.Get(), LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK && end.Sleep();) {
  }
  return turn;
}

Replaced::Replaced(const CopyJob &copy, const Spot &source, const Spot &file)
    : file_(file), turn_(TakeTurn(file.folder)) {
  metadata_ = OpenBelow(file.folder, "@eaDir");
  struct stat status;
  if (file.Stat(&status) && S_ISDIR(status.st_mode)) return;  // which no file replaces
  if (!MayHaveMetadata(copy, source)) return;                 // then nothing can fail once the new file is there
  Keep(file.folder, "._" + file.name);
  for (const char *stream : {EA_RESOURCE, EA_STREAM}) {
    char path[PATH_MAX];
    if (metadata_ && TEBOEAPathNoADFS(EA_LAYOUT_FILE, file.name.c_str(), stream, path, sizeof path) == 0)
      Keep(metadata_.Get(), BaseName(path));
  }
  Keep(file.folder, file.name);  // last: where it can't be linked, nothing has its name until the new one is there
}

void Replaced::Keep(int folder, const std::string &name) {
  struct stat status, other;
  if (fstatat(folder, name.c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0) return;
  // The same for who repeats a move that was killed.
  std::string second = Format("._copy-of-%llu", static_cast<unsigned long long>(status.st_ino));
  if (S_ISDIR(status.st_mode) ||
      (linkat(folder, name.c_str(), folder, second.c_str(), 0) != 0 &&
       (fstatat(folder, second.c_str(), &other, AT_SYMLINK_NOFOLLOW) != 0 || other.st_ino != status.st_ino)))
    // Folders have one name, and so do files on FAT, and those of others to who may not write them.
    second = MakeBeside([&](const char *free) { return RenameToNew(folder, name, folder, free); });
  if (!second.empty()) names_.push_back({folder, name, second});
}

void Replaced::HasGone() {
  const size_t kept = names_.size();
  if (metadata_) Keep(metadata_.Get(), file_.name);
  if (metadata_ && names_.size() == kept) EARemove(EA_LAYOUT_FOLDER, file_.Reach().c_str());
}

void Replaced::Forget() {
  const KeepRecord record;
  for (const Name &each : names_) RemoveTree(each.folder, each.second);
  if (!std::exchange(names_, {}).empty() && metadata_)
    EARemoveEADir(Spot{file_.folder, "@eaDir", ""}.Reach().c_str());  // which may have held nothing else
  turn_.Reset();
}

Replaced::~Replaced() {
  for (const auto &[folder, own, second] : names_) {
    struct stat now, old;
    if (RenameToNew(folder, second, folder, own) == 0) continue;
    const bool isThere = fstatat(folder, own.c_str(), &now, AT_SYMLINK_NOFOLLOW) == 0 &&
                         fstatat(folder, second.c_str(), &old, AT_SYMLINK_NOFOLLOW) == 0 && now.st_ino == old.st_ino;
    if (!isThere || unlinkat(folder, second.c_str(), 0) != 0)
      LOG(LOG_ERR, "What was %s is %s now, beside [%s]", own.c_str(), second.c_str(), file_.path.c_str());
  }
}
