#include "common/common.h"

#include <signal.h>
#include <tebosdk/schedule.h>

#include "schedule/schedule_internal.h"

namespace {

// An empty text would match every job, a line feed would add one.
bool IsSound(const char *text) { return *text && !strchr(text, '\n'); }

// The crontab with the job's first line replaced and its others left out. Without a line of the job, the new one comes
// last.
std::string Update(std::string_view crontab, const char *text, const char *line) {
  std::string updated;
  while (!crontab.empty()) {
    const std::string_view old = crontab.substr(0, crontab.find('\n'));
    crontab.remove_prefix(std::min(old.size() + 1, crontab.size()));
    if (!IsLineOfJob(old, text))
      updated.append(old) += '\n';
    else if (line)
      updated.append(std::exchange(line, nullptr)) += '\n';
  }
  return line ? updated + line + '\n' : updated;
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
  const auto old = ReadFile(kCrontab);
  if (!old && errno != ENOENT) return FAIL(kErrOpen, "Failed to get line in crontab (0x%x)", kErrOpen);
  const std::string crontab = Update(old.value_or(""), text, line);
  if (crontab != old.value_or(""))
    if (const int code = ReplaceFile(kCrontab, crontab))
      return FAIL(code, "Failed to %s line in crontab (0x%x)", line ? "set" : "remove", code);
  chmod(kCrontab, 0644);
  if (tellDaemon) TellCronDaemon();
  return 0;
}

int TEBOScheduleRemove(const char *text) {
  return TEBOUpdateCrontab(text, nullptr, 1) < 0 ? FAILED("fail to remove schedule to /etc/crontab") : 0;
}

int TEBOScheduleRemoveNoHup(const char *text) {
  return TEBOUpdateCrontab(text, nullptr, 0) < 0 ? FAILED("fail to remove schedule to /etc/crontab") : 0;
}
