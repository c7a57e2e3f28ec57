/*
 * Copies the path of a class's log file to the caller, and fails for a class that has none.
 */
#include "common/common.h"

#include <tebosdk/log.h>

#include "log/log_internal.h"

int TEBOLogFilePathGet(int logClass, char *path, int size) {
  const char *file = FindLogClass(logClass).file;
  if (!path || size < 1 || !file) return RECORD(kErrBadParameter);
  CopyText(path, static_cast<size_t>(size), file);
  return 0;
}
