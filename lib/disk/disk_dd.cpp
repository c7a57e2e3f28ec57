#include "common/common.h"

#include <inttypes.h>
#include <signal.h>
#include <tebosdk/disk.h>

namespace {

// A copy that runs over a whole disk keeps its progress in "/tmp/tebodd.<disk>.<process>".
struct Copy {
  std::string file;
  pid_t pid = 0;  // 0: none runs
};

// Anybody may make files in /tmp: only root's name a process that may be killed, and only one that has the disk open.
bool IsFromRoot(const std::string &path) {
  struct stat file;
  return lstat(path.c_str(), &file) == 0 && S_ISREG(file.st_mode) && file.st_uid == 0;
}

bool HasOpen(pid_t pid, const char *device) {
  struct stat disk, open;
  if (stat(device, &disk) != 0) return false;
  for (const std::string &fd : Glob(Format("/proc/%d/fd/*", pid)).value_or(std::vector<std::string>()))
    if (stat(fd.c_str(), &open) == 0 && S_ISBLK(open.st_mode) && open.st_rdev == disk.st_rdev) return true;
  return false;
}

Copy Find(const char *device) {
  for (const std::string &path :
       Glob(Format("/tmp/tebodd.%s.*", BaseName(device))).value_or(std::vector<std::string>())) {
    const auto pid = ParseNumber<pid_t>(path.substr(path.rfind('.') + 1));
    if (!pid || *pid <= 1 || !IsFromRoot(path)) continue;
    if (!TLIBCProcAlive(*pid))
      unlink(path.c_str());
    else if (HasOpen(*pid, device))
      return {path, *pid};
  }
  return {};
}

}  // namespace

int DiskDDStatusGet(const char *path, uint64_t *done, uint64_t *total) {
  const AsRoot root;
  if (INVALID(!path || !done || !total)) return -1;
  const Copy copy = Find(path);
  const auto line = copy.pid ? ReadFile(copy.file) : std::nullopt;
  if (!line) return 0;
  uint64_t bytesDone, bytesTotal;
  if (sscanf(line->c_str(), "%" SCNu64 "/%" SCNu64, &bytesDone, &bytesTotal) != 2) return RECORD(kErrMalformed);
  *done = bytesDone >> 20;
  *total = bytesTotal >> 20;
  return 0;
}

int DiskDDKill(const char *path) {
  const AsRoot root;
  if (!path) return FAIL(kErrBadParameter, "Bad parameters");
  const Copy copy = Find(path);
  if (!copy.pid) return 0;
  if (kill(copy.pid, SIGKILL) != 0 && errno != ESRCH) return FAIL(kErrFailure, "failed to kill %d, errno=%m", copy.pid);
  // The disk is free only when the process is gone: it may hang in a last write.
  for (int i = 0; i < 100; i++, Pause(100'000))
    if (!TLIBCProcAlive(copy.pid) || !HasOpen(copy.pid, path)) return 0;
  return FAIL(kErrTimeout, "%d still holds %s", copy.pid, path);
}
