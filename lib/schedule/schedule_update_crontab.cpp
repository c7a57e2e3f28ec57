#include "common/common.h"

#include <signal.h>
#include <tebosdk/schedule.h>

#include "schedule/schedule_internal.h"

namespace {

// An empty text would match every job, a line feed would add one.
bool IsSound(const char *text) { return *text && !strchr(text, '\n'); }

std::optional<std::vector<std::string>> FindLines(const char *text) {
  StringList lines;
  if (TLIBCFileExist(kCrontab) && TLIBCFileReadLines(kCrontab, &lines.get) < 0) return std::nullopt;
  std::vector<std::string> found;
  for (std::string_view line : lines) {
    if (line.ends_with('\n')) line.remove_suffix(1);
    if (IsLineOfJob(line, text)) found.emplace_back(line);
  }
  return found;
}

}  // namespace

bool IsLineOfJob(std::string_view line, std::string_view text) {
  if (line.starts_with('#')) return false;
  for (size_t at = 0; (at = line.find(text, at)) != std::string_view::npos; at++) {
    const size_t end = at + text.size();
    if (end == line.size() || kBlanks.find(line[end]) != std::string_view::npos) return true;
  }
  return false;
}

void TellCronDaemon() {
  constexpr char kPidFile[] = "/var/run/crond.pid";
  if (TLIBCFileExist(kPidFile) && TLIBCProcSignalByPidFile(kPidFile, SIGHUP) != 0) LOG(LOG_ERR, "Failed to hup crond");
}

int TEBOUpdateCrontab(const char *text, const char *line, int tellDaemon) {
  if (INVALID(!text || !IsSound(text) || (line && !IsSound(line)))) return -1;
  const auto old = FindLines(text);
  if (!old) return FAILED("Failed to get line in crontab (0x%x)", TLIBCErrGet());
  // A single line is replaced in its place; of several, one is left, at the end.
  if (line && old->size() == 1) {
    if (TLIBCFileReplaceLine(kCrontab, old->front().c_str(), line, 1) < 0)
      return FAILED("Failed to set line in crontab (0x%x)", TLIBCErrGet());
  } else {
    for (const std::string &each : *old)
      if (TLIBCFileRemoveLine(kCrontab, each.c_str()) < 0)
        return FAILED("Failed to remove line in crontab (0x%x)", TLIBCErrGet());
    if (line && TLIBCFileAddLine(kCrontab, line, 0x200) < 0)
      return FAILED("Failed to add line in crontab (0x%x)", TLIBCErrGet());
  }
  if (TLIBCFileExist(kCrontab)) chmod(kCrontab, 0644);
  if (tellDaemon) TellCronDaemon();
  return 0;
}

int TEBOScheduleRemove(const char *text) {
  return TEBOUpdateCrontab(text, nullptr, 1) < 0 ? FAILED("fail to remove schedule to /etc/crontab") : 0;
}

int TEBOScheduleRemoveNoHup(const char *text) {
  return TEBOUpdateCrontab(text, nullptr, 0) < 0 ? FAILED("fail to remove schedule to /etc/crontab") : 0;
}
