#include "common/common.h"

#include "copy/copy_internal.h"

std::string FatPath(const std::string &path) {
  std::string safe = path;
  for (size_t i = safe.rfind('/') + 1; i < safe.size(); i++)
    if (strchr("\"*:<>?\\|\r\n", safe[i])) safe[i] = '-';
  return safe;
}

int TEBOStrReplaceFATReservedChar(const char *path, char *buffer, int size) {
  if (INVALID(!buffer || size <= 0 || !path || *path != '/' || !path[1])) return -1;
  return CopyText(buffer, static_cast<size_t>(size), FatPath(path)) ? 0 : RECORD(kErrNoMemory);
}
