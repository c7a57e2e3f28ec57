/*
 * Adds up the lengths of the regular files in a folder's tree, with links followed and names that
 * begin with a dot left out.
 */
#include "common/common.h"

#include <fts.h>
#include <tebosdk/fs.h>

struct CallFtsClose {
  void operator()(FTS *walk) const { fts_close(walk); }
};

uint64_t TLIBGetFullDirSize(const char *folder) {
  if (INVALID(!folder || !*folder)) return 0;
  struct stat status;
  if (stat(folder, &status) != 0 || !S_ISDIR(status.st_mode)) return RECORD(kErrTooSmall), 0;
  std::string root = folder;
  // fts_open wants writable strings and a null at the end of the array, hence the copy.
  char *const roots[] = {root.data(), nullptr};
  const std::unique_ptr<FTS, CallFtsClose> walk(fts_open(roots, FTS_LOGICAL | FTS_NOCHDIR, nullptr));
  if (!walk) return RECORD(kErrNoMemory), 0;
  uint64_t size = 0;
  while (FTSENT *entry = fts_read(walk.get())) {
    // Level 0 is the folder itself, which counts even if its own name begins with a dot. Skipping
    // a hidden folder keeps the walk out of all that lies in it.
    if (entry->fts_level > 0 && entry->fts_name[0] == '.')
      fts_set(walk.get(), entry, FTS_SKIP);
    else if (entry->fts_info == FTS_F)
      size += static_cast<uint64_t>(entry->fts_statp->st_size);
  }
  return size;
}
