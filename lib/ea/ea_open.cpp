#include "common/common.h"

#include "ea/ea_internal.h"

static constexpr mode_t kMode = 0777;

int TEBOEAOpenNoADFS(int layout, const char *path, const char *stream, int flags) {
  if (INVALID(!path || !*path || !stream)) return errno = ENOENT, -1;
  const bool make = flags & O_CREAT;
  if (layout != EA_LAYOUT_FILE) return EAPlace::OlderStream(path, stream, make).Open(flags, kMode).Release();
  const EAPlace place = EAPlace::Stream(path, stream, make);
  Fd file = place.Open(flags & ~(O_CREAT | O_EXCL));
  if (file || errno != ENOENT) return file.Release();
  TEBOEAUpgrade(path, stream);
  return EAPlace::Stream(path, stream).Open(flags, kMode).Release();
}

int TEBOEAOpen(int layout, const char *path, const char *stream, int flags, int appleDouble) {
  if (INVALID(appleDouble != 0 && appleDouble != 1)) return -1;
  if (!appleDouble) return TEBOEAOpenNoADFS(layout, path, stream, flags);
  if (INVALID(!path || !*path)) return -1;
  if (EAFilePath(path).name.size() > kLongestWithAppleDouble) return errno = ENAMETOOLONG, RECORD(kErrNameTooLong);
  return EAPlace::AppleDouble(path).Open(flags, kMode).Release();
}
