// Folders of single users, by their names, and of groups, which have an "@" before theirs.
#pragma once

#include "common/common.h"
#include "common/folders.h"
#include "common/tree.h"

inline constexpr char kPreferences[] = "/usr/tebo/etc/preference";

inline void MakePreferenceFolder(const char *path, mode_t mode, uid_t uid, gid_t gid) {
  const AsRoot root;
  if (Run({"/bin/mkdir", "-p", "-m", "0700", path}) != 0 || lchown(path, uid, gid) != 0 || chmod(path, mode) != 0)
    LOG(LOG_ERR, "Failed to make %s", path);
}

// What an account leaves behind: its preferences and its tasks. Anybody may have put a link in /tmp.
inline void RemoveAccountFolders(const std::string &name) {
  const AsRoot root;
  const Fd preferences = Open(kPreferences, O_PATH | O_DIRECTORY);
  if (preferences) RemoveTree(preferences.Get(), name);
  const Fd tasks = Open("/tmp/PXMTaskMgr", O_PATH | O_DIRECTORY | O_NOFOLLOW);
  if (tasks) RemoveTree(tasks.Get(), name);
}
