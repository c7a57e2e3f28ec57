#include "common/common.h"

#include "common/run_logged.h"

// The names are known to everybody, and some stand in /tmp: a link there must not lead root's output elsewhere.
static void WriteLog(const char *path, int flags, std::string_view text) {
  struct stat file;
  const Fd log = Open(path, O_WRONLY | O_CREAT | O_NOFOLLOW | O_NONBLOCK | O_APPEND, 0600);
  if (!log || fstat(log.Get(), &file) != 0 || !S_ISREG(file.st_mode) || file.st_uid != geteuid() || file.st_nlink != 1)
    return LOG(LOG_ERR, "%s can't take what a tool has said", path);
  if ((flags & O_TRUNC && ftruncate(log.Get(), 0) != 0) || !WriteAll(log.Get(), text))
    LOG(LOG_ERR, "Failed to write %s, errno=%m", path);
}

int RunLogged(const ToolCall &call, const char *log, int flags, Place caller) {
  const ToolOutput output = RunForOutputAndErrors(call, caller);
  WriteLog(log, flags, output.text);
  return output.status;
}
