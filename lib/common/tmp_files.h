// Files of fixed names in /tmp, where everybody may put something first.
#pragma once

#include <optional>
#include <string>

#include "base/system.h"
#include "common/files.h"
#include "common/settings.h"

// Whether a file is the system's own: root's or the caller's. In /tmp nobody else can then take its place.
inline bool IsOwnFile(const char *path) {
  struct stat file;
  return lstat(path, &file) == 0 && S_ISREG(file.st_mode) && (file.st_uid == 0 || file.st_uid == geteuid()) &&
         file.st_nlink == 1;
}

// Makes sure that there is such a file; whatever else stands there goes.
inline bool MakeOwnFile(const char *path) {
  if (IsOwnFile(path)) return true;
  if (unlink(path) != 0 && errno != ENOENT) return false;
  return static_cast<bool>(Open(path, O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW));
}

// Removes what processes that have ended left: files whose names go on with the writer's process id.
inline void RemoveLeft(const std::string &beginning) {
  for (const std::string &path : Glob(beginning + "[0-9]*").value_or(std::vector<std::string>()))
    if (!TLIBCProcAlive(atoi(path.c_str() + beginning.size()))) unlink(path.c_str());
}

// As KeyValue and TLIBCFileSetKeyValue, for such files.
inline std::optional<std::string> OwnKeyValue(const char *path, const char *key) {
  return IsOwnFile(path) ? KeyValue(path, key) : std::nullopt;
}
inline bool SetOwnKeyValue(const char *path, const char *key, const char *value) {
  return MakeOwnFile(path) && TLIBCFileSetKeyValue(path, key, value, "%s=\"%s\"\n") > 0;
}
