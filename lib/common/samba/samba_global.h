// The [global] section of the Samba configuration.
#pragma once

#include <tebosdk/error.h>

#include <optional>
#include <string>

#include "common/containers.h"
#include "common/failure.h"
#include "common/scopes.h"

inline constexpr char kSambaConf[] = "/usr/tebo/etc/smb.conf";

// A key's value; nothing when it is absent or empty. The error record stays as it was.
inline std::optional<std::string> SambaGlobal(const char *key) {
  const KeepRecord keep;
  char value[1024];
  if (TLIBCFileGetSectionValue(kSambaConf, "global", key, value, sizeof value) < 0 || !*value) return std::nullopt;
  return value;
}

// Under the lock for changes of the file: reads the section, and writes it back when change(StringHash &global) has
// succeeded (0). 0 or -1.
template <class Change>
int ChangeSambaGlobal(Change change, unsigned int classes = LOCK_SHARE, Place caller = Here()) {
  const FileLock lock(classes | TLIBC_LOCK_EXCLUSIVE, 10);
  if (!lock) return FAIL_AT(caller, kErrLock, "Failed to lock file.");
  const AsRoot root;
  StringHash global;
  if (!global) return RECORD(kErrNoMemory);
  if (TLIBCFileGetSection(kSambaConf, "global", &global.get) < 0) return FAILED_BY("TLIBCFileGetSection failed.");
  if (change(global) < 0) return -1;
  const int set = TLIBCFileSetSection(kSambaConf, "global", nullptr, global.get, "\t%s=%s\n");
  if (set < 0) return FAILED_BY("TLIBCFileSetSection failed.");
  if (set == 0 && TLIBCSzHashPairNum(global.get) > 0)
    return FAIL_AT(caller, kErrSectionAbsent, "%s has no [global]", kSambaConf);
  return 0;
}
