// Symbolic links that lead elsewhere from one moment to the next.
#pragma once

#include <sys/random.h>

#include <string>

#include "base/system.h"

// What opens the path meanwhile finds the old target or the new one, also after a power failure. False with errno; a
// folder is never replaced.
inline bool ReplaceLink(const std::string &path, const std::string &target) {
  std::string draft;
  do {
    uint32_t number;
    if (getentropy(&number, sizeof number) != 0) return false;
    draft = Format("%s.%08x", path.c_str(), number);
  } while (symlink(target.c_str(), draft.c_str()) != 0 && errno == EEXIST);
  if (rename(draft.c_str(), path.c_str()) != 0) {
    const int saved = errno;
    unlink(draft.c_str());
    return errno = saved, false;
  }
  const Fd folder = Open(path.substr(0, path.rfind('/') + 1).c_str(), O_RDONLY | O_DIRECTORY);
  return folder && fsync(folder.Get()) == 0;
}
