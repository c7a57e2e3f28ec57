// Folders of single users, by their names, and of groups, which have an "@" before theirs.
#pragma once

#include "common/common.h"
#include "common/folders.h"

inline constexpr char kPreferences[] = "/usr/tebo/etc/preference";

inline void MakePreferenceFolder(const char *path, mode_t mode, uid_t uid, gid_t gid) {
  const AsRoot root;
  if (Run({"/bin/mkdir", "-p", "-m", "0700", path}) != 0 || lchown(path, uid, gid) != 0 || chmod(path, mode) != 0)
    LOG(LOG_ERR, "Failed to make %s", path);
}
