/*
 * Finds a free name for a copy by numbering the wanted one from 1 to 98, and leaves it in the
 * caller's buffer.
 */
#include "common/common.h"

#include <tebosdk/copy.h>

int Default_GenerateNewName(const char *path, char *buffer, int size) {
  if (INVALID(!path || !buffer || size <= 0)) return -1;
  std::string_view stem = path, extension;
  const size_t name = stem.rfind('/') + 1, dot = stem.rfind('.');
  // A dot that begins the name starts no extension: "/a/.rc" gives "/a/.rc (1)", but "/a/b.txt"
  // gives "/a/b (1).txt".
  if (dot != std::string_view::npos && dot > name) {
    extension = stem.substr(dot);
    stem = stem.substr(0, dot);
  }
  for (int i = 1; i <= 98; i++) {
    const std::string candidate = std::string(stem) + Format(" (%d)", i).append(extension);
    if (!CopyText(buffer, static_cast<size_t>(size), candidate)) return RECORD(kErrBadParameter);
    struct stat status;
    if (lstat(buffer, &status) != 0 && errno == ENOENT) return 0;
  }
  return -1;
}
