// The [global] section of the Samba configuration.
#pragma once

#include <tebosdk/error.h>

#include <optional>
#include <string>

#include "base/change.h"
#include "common/failure.h"
#include "common/samba/samba_section.h"
#include "common/scopes.h"

inline constexpr char kSambaConf[] = "/usr/tebo/etc/smb.conf";

// To be read; nothing, recorded, when the file can't be.
inline std::optional<SambaSection> ReadSambaSection(const char *section, const char *file = kSambaConf) {
  auto text = ReadFile(file);
  if (!text) return RECORD(kErrOpen), std::nullopt;
  return SambaSection(*std::move(text), section);
}
inline std::optional<SambaSection> ReadSambaGlobal(const char *file = kSambaConf) {
  return ReadSambaSection("global", file);
}

// A key's value; nothing when it is absent or empty. The error record stays as it was.
inline std::optional<std::string> SambaGlobal(const char *key) {
  const KeepRecord keep;
  const auto global = ReadSambaGlobal();
  auto value = global ? (*global)[key] : std::nullopt;
  return value == "" ? std::nullopt : value;
}

// Under the lock for changes of the file: writes what change(SambaSection &global) has made of the section, unless that has
// failed (false). 0 or -1.
template <class Change>
int ChangeSambaGlobal(Change change, unsigned int classes = LOCK_SHARE, Place caller = Here()) {
  const FileLock lock(classes | TLIBC_LOCK_EXCLUSIVE, 10);
  if (!lock) return FAIL_AT(caller, kErrLock, "Failed to lock file.");
  const AsRoot root;
  FileChange file(kSambaConf);
  if (!file) return FAIL_AT(caller, file.Code(), "Failed to read %s, errno=%m", kSambaConf);
  SambaSection global(file.text, "global");
  if (!change(global)) {
    LogLineWithRecord(LOG_ERR, caller.file, caller.line, "Failed to change [global] of %s", kSambaConf);
    return -1;
  }
  file.text = global.text;
  const int code = file.Save();
  return code ? FAIL_AT(caller, code, "Failed to write %s, errno=%m", kSambaConf) : 0;
}
