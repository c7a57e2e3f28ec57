#include "common/common.h"

#include <tebosdk/steps/copy.h>

#include "common/draft.h"
#include "common/tree.h"
#include "ea/ea_internal.h"

int EARemoveFolder(const EAPlace &folder) {
  // Out of its name first: a repeated move must not take what is left of it for all.
  const int above = folder.folder.Get();
  const std::string gone = MakeBeside([&](const char *name) { return RenameToNew(above, folder.name, above, name); });
  if (gone.empty() && errno == ENOENT) return 0;
  if (gone.empty()) return FAIL(kErrRename, "Failed to rename %s. %m", folder.path.c_str());
  const KeepRecord keep;
  if (RemoveTree(above, gone) < 0) LOG(LOG_ERR, "%s stays in %s", folder.path.c_str(), gone.c_str());
  return 0;
}

// What was at the destination was another file's.
int EACarryFolder(const char *source, const char *destination, bool move, bool links) {
  const EAPlace from = EAPlace::OlderFolder(source);
  if (!from.Is(S_IFDIR)) return 0;
  const EAPlace to = EAPlace::OlderFolder(destination, true);
  if (from.IsSame(to))
    return !move || RenameOver(from.folder.Get(), from.name, to.folder.Get(), to.name) == 0
               ? 0
               : FAIL(kErrRename, "Failed to rename %s. %m", from.path.c_str());
  if (!to.folder || RemoveTree(to.folder.Get(), to.name) < 0) return -1;
  if (move && RenameToNew(from.folder.Get(), from.name, to.folder.Get(), to.name) == 0) return 0;
  if (mkdirat(to.folder.Get(), to.name.c_str(), 0777) != 0)
    return FAIL(kErrMakeFolder, "Failed to mkdir %s. %m", to.path.c_str());
  const Fd old = OpenBelow(from.folder.Get(), from.name), copy = OpenBelow(to.folder.Get(), to.name);
  if (!old || !copy) return FAIL(kErrOpen, "Failed to opendir %s, reason = %m.", (old ? to : from).path.c_str());
  // Whatever the umask is: other programs write there for users.
  if (chmod(Format("/proc/self/fd/%d/.", copy.Get()).c_str(), 0777) != 0) LOG(LOG_ERR, "chmod: (errno:%d %m)", errno);
  if (TEBOCopyStreamFolder(Format("/proc/self/fd/%d/.", old.Get()).c_str(),
                           Format("/proc/self/fd/%d/.", copy.Get()).c_str(), links) < 0)
    return -1;
  if (!move) return 0;
  const Fd synced(openat(copy.Get(), ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  if (!synced || syncfs(synced.Get()) != 0) return FAIL(kErrWrite, "Failed to sync %s. %m", to.path.c_str());
  return EARemoveFolder(from);
}
