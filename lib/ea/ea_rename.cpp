#include "common/common.h"

#include <tebosdk/copy.h>
#include <tebosdk/index.h>

#include "common/draft.h"
#include "common/tree.h"
#include "ea/ea_internal.h"

namespace {

// What is at the new name gives way, unless it is the same on a file system that ignores case.
int Rename(const EAPlace &from, const EAPlace &to) {
  if (!to.folder) return FAIL(kErrRename, "Failed to open %s. %s", to.path.c_str(), strerror(to.error));
  const bool isFolder = from.Is(S_IFDIR);
  if (isFolder && !from.IsSame(to) && RemoveTree(to.folder.Get(), to.name) < 0) return -1;
  if (RenameOver(from.folder.Get(), from.name, to.folder.Get(), to.name) == 0 || errno == ENOENT) return 0;
  if (errno == EXDEV && Run({"/bin/mv", "-f", "-T", "--", from.Reach(), to.Reach()}) == 0) return 0;
  return FAIL(kErrRename, "Failed to rename %s to %s. %m", from.path.c_str(), to.path.c_str());
}

int RenameStream(const char *oldPath, const char *newPath, const char *stream) {
  const int upgraded = TEBOEAUpgrade(oldPath, stream);
  if (upgraded < 0) return -1;
  const EAPlace from = EAPlace::Stream(oldPath, stream);
  return from.Is(S_IFREG) ? Rename(from, EAPlace::Stream(newPath, stream, true)) : 0;
}

int RenameFolder(const char *oldPath, const char *newPath) {
  const EAPlace from = EAPlace::OlderFolder(oldPath);
  return from.Is(S_IFDIR) ? Rename(from, EAPlace::OlderFolder(newPath, true)) : 0;
}

}  // namespace

int TEBOEARename(const char *oldPath, const char *newPath, int type, const TEBO_EA_INDEX *index) {
  if (INVALID(!oldPath || !*oldPath || !newPath || !*newPath)) return -1;
  if (type < 0) type = EATypeOf(newPath, true);
  if (type < 0) return FAILED("Fail to detect FileSystem type. Need ABSOLUTE PATH.");
  const EAHome home = EAHomeOf(type);
  if (home == EAHome::kNowhere) return 0;
  int result = 0;
  if (home == EAHome::kAppleDouble) {
    const EAPlace from = EAPlace::AppleDouble(oldPath);
    if (from.Is(S_IFREG)) result = Rename(from, EAPlace::AppleDouble(newPath));
  } else {
    struct stat status;
    if (lstat(oldPath, &status) != 0) EARemoveReplaced(oldPath, newPath, home);  // the file itself has gone there
    result = RenameStream(oldPath, newPath, EA_RESOURCE) + RenameStream(oldPath, newPath, EA_STREAM);
  }
  if (result == 0) result = RenameFolder(oldPath, newPath);
  EARemoveEmptyFolder(oldPath);
  const KeepRecord record;
  if (!index || index->media) TEBOIndex(newPath, oldPath, INDEX_RENAMED);
  if (!index || index->file) TLIBTeboFileIndexAdd(newPath, oldPath, INDEX_RENAMED);
  if (home != EAHome::kAppleDouble) EASetSmbArchive(newPath);
  return result;
}
