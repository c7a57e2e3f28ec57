// The servers write a line for each connection, and only this library removes it again.
#include "common/common.h"

#include <signal.h>

#include "common/tmp_files.h"
#include "curconn/curconn_internal.h"

namespace {

int Keep(const char *log, const std::optional<std::string> &old, const std::string &kept) {
  const int code = old == kept ? 0 : ReplaceFile(log, kept, 0644, Links::kReplace);
  if (code && !old && errno == ENOENT) return RECORD(code);  // nor is there its folder: no such server was ever here
  return code ? int{FAIL(code, "Failed to write %s, errno=%m", log)} : 0;
}

}  // namespace

std::optional<std::string> ReadLog(const char *path) {
  if (!IsOwnFile(path)) return errno = ENOENT, std::nullopt;
  return ReadFile(path);
}

int TEBOCurConnCheckLog(const char *log, const char *) {
  const AsRoot root;
  const std::string_view name = log ? log : "";
  if (name != kAfpLog && name != kFtpLog) return RECORD(kErrBadParameter);
  pid_t servers[256];
  const int count = TLIBCPs(name == kAfpLog ? "afpd" : "ftpd", servers, std::size(servers));
  if (count < 0) return -1;
  const auto text = ReadLog(log);
  if (!text && errno != ENOENT) return RECORD(kErrOpen);
  std::string kept;
  for (int i = 0; i < count; i++) {
    const std::string start = std::to_string(servers[i]) + '\t';
    for (const std::string_view line : Split(text ? std::string_view(*text) : std::string_view(), "\n"))
      if (line.starts_with(start)) {
        kept.append(line) += '\n';
        break;
      }
  }
  return Keep(log, text, kept) < 0 ? -1 : 1;
}

int TEBOCurConnRefresh(const char *log) {
  const AsRoot root;
  if (INVALID(!log)) return -1;
  const FileLock lock(kSftpLock | TLIBC_LOCK_EXCLUSIVE, 5);
  if (!lock) return FAILED_BY("failed to lock sftp currlog.");
  const auto text = ReadLog(log);
  if (!text) return errno == ENOENT ? 0 : int{FAIL(kErrOpen, "failed to fopen [%s], errno=%m", log)};
  std::string kept;
  for (const std::string_view line : Split(std::string_view(*text), "\n")) {
    const auto pid = ParseNumber<pid_t>(line.substr(0, line.find('\t')));
    if (pid && (kill(*pid, 0) == 0 || errno != ESRCH)) kept.append(line) += '\n';
  }
  return Keep(log, text, kept);
}
