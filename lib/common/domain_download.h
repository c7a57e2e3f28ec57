// The download of the lists of a domain's users (type 0) and groups (type 1): one process for each, which leads a group of
// its own, so that it can be ended with all that it has started.
#pragma once

#include "common/common.h"
#include "common/tmp_files.h"

inline constexpr const char *kDownloads[] = {"/tmp/domain_user.pid", "/tmp/domain_group.pid"};

// Its process id, or 0. What somebody else has left in /tmp says nothing, nor does a process that has got the id since.
inline pid_t DownloadOf(int type) {
  const KeepRecord keep;
  const pid_t pid = IsOwnFile(kDownloads[type]) ? TLIBCReadPidFile(kDownloads[type]) : 0;
  return pid > 0 && TLIBCProcAlive(pid) && getpgid(pid) == pid ? pid : 0;
}
