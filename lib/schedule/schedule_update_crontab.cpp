#include "common/common.h"

#include <signal.h>
#include <tebosdk/schedule.h>

#include "base/change.h"
#include "common/lines.h"
#include "common/processes.h"
#include "schedule/schedule_internal.h"

// An empty text would match every line, a line feed would add one.
static bool IsSound(const char *text) { return !Trim(text).empty() && !strchr(text, '\n'); }

// What follows the user's name and a blank, as it stands; empty where the line is no job.
static std::string_view RestOf(std::string_view line) {
  if (line.starts_with('#')) return "";
  for (int field = line.starts_with('@') ? 2 : 6; field > 0; field--) {
    line.remove_prefix(std::min(line.find_first_not_of(kBlanks), line.size()));
    line.remove_prefix(std::min(line.find_first_of(kBlanks), line.size()));
  }
  return line.substr(std::min<size_t>(1, line.size()));
}

static std::string JoinWords(std::string_view text) {
  text = Trim(text);
  std::string joined;
  char quote = '\0';
  for (size_t i = 0; i < text.size(); i++) {
    const char letter = text[i];
    const bool isBlank = !quote && kBlanks.find(letter) != std::string_view::npos;
    if (isBlank && kBlanks.find(text[i + 1]) != std::string_view::npos) continue;
    joined += isBlank ? ' ' : letter;
    if (letter == '\\' && quote != '\'' && i + 1 < text.size())
      joined += text[++i];
    else if (quote ? letter == quote : letter == '"' || letter == '\'')
      quote = quote ? '\0' : letter;
  }
  return joined;
}

// With each "%", and the backslash that it may have, written in one way.
static std::string WithPercents(std::string_view command, std::string_view percent) {
  std::string text;
  for (size_t i = 0, length; i < command.size(); i += length) {
    length = command[i] == '\\' && i + 1 < command.size() ? 2 : 1;
    const std::string_view letter = command.substr(i, length);
    text += letter.ends_with('%') ? percent : letter;
  }
  return text;
}

std::string EscapePercents(std::string_view command) { return WithPercents(command, "\\%"); }
static std::string UnescapePercents(std::string_view command) { return WithPercents(command, "%"); }

std::string CommandOf(std::string_view line) { return JoinWords(UnescapePercents(RestOf(line))); }

JobLines::JobLines(std::string_view crontab, const char *text, const char *newLine)
    : text_(UnescapePercents(text)), command_(JoinWords(text_)), isWhole_(newLine && CommandOf(newLine) == command_) {
  for (std::string_view line : Split(crontab, "\n")) isWhole_ = isWhole_ || CommandOf(line) == command_;
}

bool JobLines::operator()(std::string_view line) const {
  if (isWhole_) return CommandOf(line) == command_;
  if (line.starts_with('#')) return false;
  const std::string plain = UnescapePercents(line);
  for (size_t at = 0; (at = plain.find(text_, at)) != std::string::npos; at++) {
    const size_t end = at + text_.size();
    if (end == plain.size() || kBlanks.find(plain[end]) != std::string_view::npos) return true;
  }
  return false;
}

void TellCronDaemon() {
  constexpr char kPidFile[] = "/var/run/crond.pid";
  if (TLIBCFileExist(kPidFile) && AskDaemon(kPidFile, SIGHUP) != 0) LOG(LOG_ERR, "Failed to hup crond");
}

int TEBOUpdateCrontab(const char *text, const char *line, int tellDaemon) {
  const AsRoot root;
  if (INVALID(!text || !IsSound(text) || (line && (!IsSound(line) || RestOf(line).size() > kLongestCommand))))
    return -1;
  const auto change = [=](std::string &crontab) {
    const std::string old = crontab;
    const JobLines jobs(old, text, line);
    crontab = line && !jobs.IsWhole() ? WithLine(old, OnlyFirst(jobs), line) : WithLine(old, jobs, line);
    return crontab != old;
  };
  if (const int code = ChangeFile(kCrontab, change, {.create = true}))
    return FAIL(code, "Failed to %s line in crontab (0x%x)", line ? "set" : "remove", code);
  chmod(kCrontab, 0644);  // others may have left it writable for all; then the daemon passes over it
  if (tellDaemon) TellCronDaemon();
  return 0;
}

int TEBOScheduleRemove(const char *text) {
  return TEBOUpdateCrontab(text, nullptr, 1) < 0 ? FAILED("fail to remove schedule to /etc/crontab") : 0;
}

int TEBOScheduleRemoveNoHup(const char *text) {
  return TEBOUpdateCrontab(text, nullptr, 0) < 0 ? FAILED("fail to remove schedule to /etc/crontab") : 0;
}
