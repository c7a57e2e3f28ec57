#include "common/common.h"

#include <tebosdk/index.h>

#include "ea/ea_internal.h"

static int RenameStream(const char *oldPath, const char *newPath, const char *stream) {
  const int upgraded = TEBOEAUpgrade(oldPath, stream);
  if (upgraded < 0) return -1;
  const EAPlace from = EAPlace::Stream(oldPath, stream);
  return from.Is(S_IFREG) ? EAMoveFile(from, EAPlace::Stream(newPath, stream, true)) : 0;
}

int TEBOEARename(const char *oldPath, const char *newPath, int type, const TEBO_EA_INDEX *index) {
  if (INVALID(!oldPath || !*oldPath || !newPath || !*newPath)) return -1;
  if (type < 0) type = EATypeOf(newPath, true);
  if (type < 0) return FAILED("Fail to detect FileSystem type. Need ABSOLUTE PATH.");
  const EAHome home = EAHomeOf(type);
  if (home == EAHome::kNowhere) return 0;
  int result = 0;
  if (home == EAHome::kAppleDouble) {
    const EAPlace from = EAPlace::AppleDouble(oldPath);
    if (from.Is(S_IFREG)) result = EAMoveFile(from, EAPlace::AppleDouble(newPath));
  } else {
    struct stat status;
    if (lstat(oldPath, &status) != 0) EARemoveReplaced(oldPath, newPath, home);  // the file itself has gone there
    result = RenameStream(oldPath, newPath, EA_RESOURCE) + RenameStream(oldPath, newPath, EA_STREAM);
  }
  if (result == 0) result = EACarryFolder(oldPath, newPath, true);
  EARemoveEmptyFolder(oldPath);
  const KeepRecord record;
  if (!index || index->media) TEBOIndex(newPath, oldPath, INDEX_RENAMED);
  if (!index || index->file) TLIBTeboFileIndexAdd(newPath, oldPath, INDEX_RENAMED);
  if (home != EAHome::kAppleDouble) EASetSmbArchive(newPath);
  return result;
}
