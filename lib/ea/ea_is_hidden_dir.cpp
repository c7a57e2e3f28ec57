#include "common/common.h"

#include <tebosdk/ea.h>

int TEBOEAIsHiddenDir(const char *path) {
  if (!path) return -1;
  const char *name = *path == '/' ? BaseName(path) : path;
  for (const char *hidden : {"@eaDir", "@tmp", "@sharebin"})
    if (strcasecmp(name, hidden) == 0) return 1;
  return 0;
}
