#include "common/common.h"

#include <tebosdk/fs.h>

#include "common/tell_indexes.h"
#include "common/tree.h"
#include "ea/ea_internal.h"

namespace {

int Unlink(const EAPlace &place) {
  return place.Unlink() ? 0 : FAIL(kErrUnlink, "Fail to remove %s. %m", place.path.c_str());
}

int RemoveFolder(const char *path) {
  const EAPlace place = EAPlace::OlderFolder(path);
  return place.folder ? EARemoveFolder(place) : 0;
}

int Remove(const char *path, int type, const TEBO_EA_INDEX *index, bool withAttributes) {
  if (INVALID(!path || !*path)) return -1;
  if (type < 0) {
    const std::string folder = EAFilePath(path).folder;
    type = TEBOGetFSType(folder.empty() ? path : folder.c_str(), 1);
    if (type < 0) return RECORD(kErrCommand);
  }
  const EAHome home = EAHomeOf(type);
  if (home == EAHome::kNowhere) return 0;
  int result = 0;
  if (home == EAHome::kAppleDouble) {
    if (EAFilePath(path).name.size() > kLongestWithAppleDouble) return 0;
    if (Unlink(EAPlace::AppleDouble(path)) < 0) return -1;
  } else if (home != EAHome::kItself) {
    result = Unlink(EAPlace::Stream(path, EA_RESOURCE));
    if (withAttributes && Unlink(EAPlace::Stream(path, EA_STREAM)) < 0) result = -1;
  }
  if (home != EAHome::kItself && RemoveFolder(path) < 0) result = -1;
  EARemoveEmptyFolder(path);
  TellIndexesOfEnd(path, {!index || index->file, !index || index->media});
  if (home == EAHome::kStreams || home == EAHome::kExt4) EASetSmbArchive(path);
  return result;
}

}  // namespace

void EARemoveReplaced(const char *source, const char *destination, EAHome home) {
  struct stat status;
  if (lstat(destination, &status) != 0 || S_ISDIR(status.st_mode)) return;
  bool removed = false;
  const auto remove = [&](const EAPlace &old, const EAPlace &own) {
    if (old.Is(S_IFREG) && !old.IsSame(own) && Unlink(old) == 0) removed = true;  // the same by another case, too
  };
  if (home == EAHome::kAppleDouble)
    remove(EAPlace::AppleDouble(destination), EAPlace::AppleDouble(source));
  else
    for (const char *stream : {EA_RESOURCE, EA_STREAM})
      remove(EAPlace::Stream(destination, stream), EAPlace::Stream(source, stream));
  if (removed) EARemoveEmptyFolder(destination);
}

int EARemove(int layout, const char *path) {
  if (INVALID(!path || !*path)) return -1;
  int result = 0;
  if (layout != EA_LAYOUT_FILE) result = RemoveFolder(path);
  for (const char *stream : {EA_RESOURCE, EA_STREAM})
    if (layout == EA_LAYOUT_FILE && Unlink(EAPlace::Stream(path, stream)) < 0) result = -1;
  EARemoveEmptyFolder(path);
  return result;
}

int TEBOEARemove(const char *path, int type, const TEBO_EA_INDEX *index) { return Remove(path, type, index, true); }

int TEBOEARemoveWithoutEAStream(const char *path, int type) { return Remove(path, type, nullptr, false); }
