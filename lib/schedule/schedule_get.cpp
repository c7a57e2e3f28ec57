#include "common/common.h"

#include <tebosdk/schedule.h>

#include "schedule/schedule_internal.h"

namespace {

std::optional<std::string> FindLine(const char *text) {
  StringList lines;
  if (TLIBCFileReadLines(kCrontab, &lines.get) < 0) return std::nullopt;
  for (std::string_view line : lines) {
    if (line.ends_with('\n')) line.remove_suffix(1);
    if (IsLineOfJob(line, text)) return std::string(line);
  }
  return "";
}

int ParseDays(std::string_view field) {
  if (field == "*") return 127;
  int days = 0;
  for (std::string_view each : Split(field, ",")) {
    const int day = ParseNumber(each).value_or(8);
    if (day >= 0 && day < 7) days |= 1 << day;
    if (day > 7) LOG(LOG_ERR, "wday field exceeded. : %d", day);
  }
  return days;
}

int ParseHours(const std::string &field, TEBOSCHEDULE &schedule) {
  if (field.find('-') != std::string::npos && field.find('/') != std::string::npos) {
    if (sscanf(field.c_str(), "%d-%d/%d", &schedule.startHour, &schedule.endHour, &schedule.stepHours) != 3)
      return FAIL(kErrMalformed, "hour field format error. : %s", field.c_str());
  } else {
    const auto hour = ParseNumber(field);
    if (!hour || field.size() > 2) return FAIL(kErrMalformed, "hour field format error. : %s", field.c_str());
    schedule.startHour = schedule.endHour = *hour;
  }
  for (const int hour : {schedule.startHour, schedule.endHour, schedule.stepHours})
    if (hour < 0 || hour >= 24) return FAIL(kErrMalformed, "hour field exceeded.");
  return 0;
}

}  // namespace

int TEBOScheduleGet(const char *text, TEBOSCHEDULE *schedule) {
  if (INVALID(!text || !*text || !schedule)) return -1;
  const auto line = FindLine(text);
  if (!line) return FAILED_BY("fail to get schedule line from /etc/crontab. ");
  if (line->empty()) return RECORD(kErrKeyAbsent), 0;
  const auto fields = Split(*line);
  if (fields.size() < 7) return RECORD(kErrMalformed);
  *schedule = {};
  schedule->minute = atoi(std::string(fields[0]).c_str());
  schedule->days = ParseDays(fields[4]);
  if (ParseHours(std::string(fields[1]), *schedule) < 0) return -1;
  schedule->runsADay = schedule->stepHours ? (schedule->endHour - schedule->startHour) / schedule->stepHours + 1 : 1;
  std::string command;
  for (size_t i = 6; i < fields.size(); i++) command.append(i > 6 ? " " : "").append(fields[i]);
  CopyText(schedule->command, sizeof schedule->command, command);
  return 1;
}
