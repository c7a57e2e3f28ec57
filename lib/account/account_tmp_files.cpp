/*
 * Opens a temporary file beside each path, and later renames them all over their targets or throws
 * them away. The caller's array of streams links the two steps, and both walk the same list of
 * paths up to its null pointer.
 */
#include "common/common.h"

#include <tebosdk/account.h>

int TEBOTmpFilesOpen(FILE **files, const char *const *paths, const char *suffix) {
  const AsRoot root;
  if (INVALID(!files || !paths || !suffix)) return -1;
  // All entries are cleared first, so that after a failed open the array can still be passed on to
  // be discarded.
  for (size_t i = 0; paths[i]; i++) files[i] = nullptr;
  for (size_t i = 0; paths[i]; i++) {
    const std::string path = std::string(paths[i]) + suffix;
    // O_EXCL would refuse a file that an earlier run left behind.
    unlink(path.c_str());
    Fd fd = Open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL, 0600);
    files[i] = fd ? fdopen(fd.Get(), "w") : nullptr;
    if (!files[i]) return RECORD(kErrOpen);
    // The stream owns the descriptor from here on, and fclose closes it.
    fd.Release();
  }
  return 0;
}

int TEBOTmpFilesRename(FILE **files, const char *const *paths, const char *suffix, const mode_t *modes, int discard) {
  const AsRoot root;
  if (INVALID(!files || !paths || !suffix || (!modes && !discard))) return -1;
  int result = 0;
  // Every file is written out and closed before the first rename, so a write error leaves all
  // targets as they were.
  for (size_t i = 0; paths[i]; i++) {
    FILE *file = std::exchange(files[i], nullptr);
    if (!file && !discard) result = RECORD(kErrOpen);  // the others would be there without it
    if (!file) continue;
    const bool whole = fflush(file) == 0 && fsync(fileno(file)) == 0;
    if (fclose(file) != 0 || !whole) result = RECORD(kErrWrite);
  }
  for (size_t i = 0; paths[i]; i++) {
    const std::string path = std::string(paths[i]) + suffix;
    if (result == 0 && !discard && TEBOFileReplace(paths[i], path.c_str(), modes[i]) < 0)
      result = FAILED_BY("TEBOFileReplace(%s) failed", paths[i]);
    // After a successful rename this name is gone and nothing happens; otherwise the temporary
    // file goes away here.
    unlink(path.c_str());
  }
  return result;
}
