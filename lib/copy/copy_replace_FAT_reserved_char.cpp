#include "common/common.h"

#include "copy/copy_internal.h"

std::string FatPath(const std::string &path) {
  std::string safe = path;
  const size_t name = safe.rfind('/') + 1;
  for (size_t i = name; i < safe.size(); i++)
    if (strchr("\"*:<>?\\|", safe[i]) || (safe[i] > 0 && safe[i] < ' ')) safe[i] = '-';
  // FAT has no blank at a name's end, and drops the dots there.
  const size_t last = safe.find_last_not_of('.');
  if (last != std::string::npos && last >= name && safe[last] == ' ') safe[last] = '-';
  return safe;
}

int TEBOStrReplaceFATReservedChar(const char *path, char *buffer, int size) {
  if (INVALID(!buffer || size <= 0 || !path || *path != '/' || !path[1])) return -1;
  return CopyText(buffer, static_cast<size_t>(size), FatPath(path)) ? 0 : RECORD(kErrNoMemory);
}
