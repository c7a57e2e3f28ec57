// The download of the lists of a domain's users (type 0) and groups (type 1): one process for each, which leads a group of
// its own, so that it can be ended with all that it has started.
#pragma once

#include "base/lock_file.h"
#include "common/common.h"
#include "common/tmp_files.h"

inline constexpr const char *kDownloads[] = {"/tmp/domain_user.pid", "/tmp/domain_group.pid"};

// Its process id, or 0. It locks the file for writing while it lives: so neither a file that another user has left in
// /tmp counts, nor a later process with the same id.
inline pid_t DownloadOf(int type) {
  const KeepRecord keep;
  const Fd file = IsOwnFile(kDownloads[type]) ? Open(kDownloads[type], O_RDONLY | O_NOFOLLOW) : Fd();
  return file && IsLocked(file) ? std::max(TLIBCReadPidFile(kDownloads[type]), 0) : 0;
}
