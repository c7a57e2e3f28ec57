// Folders of single users, by their names, and of groups, which have an "@" before theirs.
#pragma once

#include "common/common.h"

#include <tebosdk/user.h>

#include "base/change.h"
#include "common/as_user.h"
#include "common/config_text.h"
#include "common/folders.h"

inline constexpr char kPreferences[] = "/usr/tebo/etc/preference";

// The settings in a user's own folder; an empty path, recorded, when he has none.
inline std::string UserSettings(const char *user) {
  char folder[PATH_MAX];
  return TEBOUserPreferenceDirGet(user, folder, sizeof folder) < 0 ? "" : std::string(folder) + "/teboinfo.conf";
}

// The user may have put anything there, such as a pipe at which a reader waits for ever. Nothing, with errno, when it is no
// file of settings.
inline std::optional<std::string> ReadUserSettings(const std::string &path) {
  constexpr off_t kLongest = 1 << 20;
  const Fd file = Open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
  struct stat status;
  if (!file || fstat(file.Get(), &status) != 0) return std::nullopt;
  if (!S_ISREG(status.st_mode) || status.st_size > kLongest) return errno = EINVAL, std::nullopt;
  return ReadAll(file.Get());
}

inline bool IsUserSettingOn(const char *user, const char *key) {
  const AsRoot root;
  const auto text = ReadUserSettings(UserSettings(user));
  return text && strcasecmp(KeyOf(*text, key).c_str(), "yes") == 0;
}

// All is done with no more than the user's rights: it may be a link to a file of the system, too. 0 or -1.
inline int SetUserSetting(const char *user, const char *key, const char *value) {
  const AsRoot root;
  Owned<TEBOUSER, TEBOUserFree> account;
  const std::string path = UserSettings(user);
  if (path.empty() || TEBOUserGet(user, Out(account)) < 0) return -1;
  // Older versions wrote it as root.
  const Fd file = Open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
  struct stat status;
  if (file && fstat(file.Get(), &status) == 0 && S_ISREG(status.st_mode) && status.st_nlink == 1 &&
      status.st_uid == 0 && fchown(file.Get(), account->uid, account->gid) != 0)
    return FAIL(kErrPermission, "Failed to give %s to its user, errno=%m", path.c_str());
  const AsUser self(account->szName, account->uid, account->gid);
  if (!self) return FAIL(kErrPermission, "Failed to act as %s, errno=%m", user);
  const ChangeLock lock(path, 30);
  if (lock.Code()) return FAIL(lock.Code(), "Failed to lock %s, errno=%m", path.c_str());
  const auto text = ReadUserSettings(path);
  if (!text && errno != ENOENT) return FAIL(kErrOpen, "Failed to read %s, errno=%m", path.c_str());
  const int code = ReplaceFile(path, WithKeys(text.value_or(""), {{key, Format("\"%s\"", value)}}, {}));
  return code ? FAIL(code, "Failed to write %s, errno=%m", path.c_str()) : 0;
}

inline void MakePreferenceFolder(const char *path, mode_t mode, uid_t uid, gid_t gid) {
  const AsRoot root;
  if (Run({"/bin/mkdir", "-p", "-m", "0700", path}) != 0 || lchown(path, uid, gid) != 0 || chmod(path, mode) != 0)
    LOG(LOG_ERR, "Failed to make %s", path);
}
