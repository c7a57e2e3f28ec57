#include "common/common.h"

#include <tebosdk/ea.h>

#include "copy/copy_internal.h"

namespace {

constexpr size_t kTogether = 4096;  // sources that share one sync

// Whether only metadata is left in a folder: that goes with it.
bool IsEmptied(const std::string &path) {
  const Dir folder(opendir(path.c_str()));
  if (!folder) return false;
  while (const dirent *entry = (errno = 0, readdir(folder.get()))) {
    const std::string_view name = entry->d_name;
    if (name != "." && name != ".." && name != "@eaDir") return false;
  }
  return errno == 0;
}

bool HasChanged(const std::string &path, const struct stat &copied) {
  struct stat now;
  if ((S_ISLNK(copied.st_mode) ? lstat : stat)(path.c_str(), &now) != 0) return false;
  return now.st_ino != copied.st_ino || now.st_size != copied.st_size || now.st_mtim.tv_sec != copied.st_mtim.tv_sec ||
         now.st_mtim.tv_nsec != copied.st_mtim.tv_nsec;
}

int Remove(const CopyJob &copy, const std::string &path, const struct stat &copied) {
  if (S_ISDIR(copied.st_mode)) {
    if (!IsEmptied(path)) return copy.Left();
    const std::string metadata = path + "/@eaDir";
    if (copy.sourceType != FS_GVFS && access(metadata.c_str(), F_OK) == 0) Run({"/bin/rm", "-rf", metadata});
  } else if (HasChanged(path, copied)) {
    return FAIL(kErrStep, "[%s] stays: it has changed since it was copied", path.c_str());
  }
  if (remove(path.c_str()) != 0 && errno != ENOENT) {
    if (errno == EBUSY) return copy.Left();
    return FAIL(kErrUnlink, "failed to remove(%s), reason=[(%d)%m]", path.c_str(), errno);
  }
  TEBOEARemove(path.c_str(), copy.sourceType, nullptr);
  return 0;
}

}  // namespace

int RemoveMoved(const CopyJob &copy, const std::string &source, const struct stat &copied, const std::string &target) {
  if (copy.Cancelled()) return 0;
  if (copy.tree) {
    copy.tree->moved.push_back({source, copied});
    return copy.tree->moved.size() < kTogether ? 0 : RemoveMovedTree(copy);
  }
  const Fd folder = Open(FolderOf(target).c_str(), O_RDONLY);
  if (!folder || (fsync(folder.Get()) != 0 && errno != EINVAL))  // not every file system syncs folders
    return FAIL(TargetErrorCode(errno), "[%s] stays: failed to sync [%s], reason=[(%d)%m]", source.c_str(),
                target.c_str(), errno);
  return Remove(copy, source, copied);
}

int RemoveMovedTree(const CopyJob &copy) {
  const auto moved = std::exchange(copy.tree->moved, {});
  if (moved.empty()) return 0;
  const Fd folder = Open(copy.tree->target.c_str(), O_RDONLY);
  if (!folder || syncfs(folder.Get()) != 0)
    return FAIL(TargetErrorCode(errno), "the moved files stay: failed to sync [%s], reason=[(%d)%m]",
                copy.tree->target.c_str(), errno);
  int result = 0;
  for (const auto &[path, copied] : moved)
    if (Remove(copy, path, copied) < 0) result = -1;
  return result;
}
