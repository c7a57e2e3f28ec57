// Where the preferences of a user or a group are kept.
#pragma once

#include "common/common.h"

inline constexpr char kPreferences[] = "/usr/tebo/etc/preference";

// Whether an account's name can be the name of a folder there.
inline bool IsFolderName(std::string_view name) {
  return !name.empty() && name != "." && name != ".." && name.find('/') == std::string_view::npos;
}

inline void MakePreferenceFolder(const char *path, mode_t mode, uid_t uid, gid_t gid) {
  const AsRoot root;
  if (Run({"/bin/mkdir", "-p", "-m", "0700", path}) != 0 || lchown(path, uid, gid) != 0 || chmod(path, mode) != 0)
    LOG(LOG_ERR, "Failed to make %s", path);
}
