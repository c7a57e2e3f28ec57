/*
 * Deletes the entries of /tmp/webfm whose names contain webfm.domain.validshare, and goes on to
 * the next when one can't be removed.
 */
#include "common/common.h"

#include <dirent.h>

#include "wins/wins_internal.h"

int WebfmDomValidShareReloadClean() {
  const AsRoot root;
  // Anybody may put a link in /tmp.
  Fd fd = Open("/tmp/webfm", O_RDONLY | O_DIRECTORY | O_NOFOLLOW);
  const std::unique_ptr<DIR, GiveBack<closedir>> folder(fd ? fdopendir(fd.Get()) : nullptr);
  if (!folder) return RECORD(kErrOpen);
  // The directory stream owns the descriptor from here on, and closedir closes it; without this it
  // would be closed twice.
  fd.Release();
  int result = 0;
  // Names are removed relative to the open folder, so replacing its path meanwhile has no effect.
  // An entry that is already gone is no failure.
  while (const dirent *entry = readdir(folder.get()))
    if (strstr(entry->d_name, "webfm.domain.validshare") && unlinkat(dirfd(folder.get()), entry->d_name, 0) != 0 &&
        errno != ENOENT)
      result = FAIL(kErrFailure, "Failed to remove %s, errno=%m", entry->d_name);
  return result;
}
