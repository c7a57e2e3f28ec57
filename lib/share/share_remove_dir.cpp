#include "common/common.h"

#include <tebosdk/ea.h>
#include <tebosdk/fs.h>
#include <tebosdk/share.h>

#include "common/moves/move_place.h"
#include "common/tree.h"

int SHAREIRemoveDir(const char *path, int type) {
  const AsRoot root;
  if (!path || type < 0) return FAIL(kErrBadParameter, "Bad arguments; type = [%d], szPath = [%s]\n", type, path);
  struct stat status;
  const PlaceOnVolume place(path);
  if (type & 1 || !place || fstatat(place.folder.Get(), place.name.c_str(), &status, 0) != 0 ||
      !S_ISDIR(status.st_mode))
    return 1;
  const int fileSystem = TEBOGetFSType(path, 0);
  if (RemoveTree(place.folder.Get(), place.name) < 0) return FAIL(kErrWrite, "Failed to remove %s", path);
  TEBOEARemove(path, fileSystem, nullptr);
  return 1;
}
