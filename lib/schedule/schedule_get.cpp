#include "common/common.h"

#include <tebosdk/schedule.h>

#include "schedule/schedule_internal.h"

namespace {

int ParseDays(std::string_view field) {
  if (field == "*") return 127;
  int days = 0;
  for (std::string_view each : Split(field, ",")) {
    const auto day = ParseNumber(each);
    if (!day || *day < 0) return FAIL(kErrMalformed, "wday field format error. : %s", std::string(field).c_str());
    if (*day < 7) days |= 1 << *day;
    if (*day > 7) LOG(LOG_ERR, "wday field exceeded. : %d", *day);  // 7, which is Sunday again, counts for nothing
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
  const AsRoot root;
  if (INVALID(!text || Trim(text).empty() || !schedule)) return -1;
  const auto crontab = ReadFile(kCrontab);
  if (!crontab) return RECORD(kErrOpen), FAILED_BY("fail to get schedule line from /etc/crontab. ");
  const auto lines = Split(*crontab, "\n");
  const auto line = std::find_if(lines.begin(), lines.end(), JobLines(*crontab, text));
  if (line == lines.end()) return RECORD(kErrKeyAbsent), 0;
  const auto fields = Split(*line);
  if (fields.size() < 7) return RECORD(kErrMalformed);
  *schedule = {};
  const auto minute = ParseNumber(fields[0]);
  if (!minute) return FAIL(kErrMalformed, "minute field format error. : %s", std::string(fields[0]).c_str());
  schedule->minute = *minute;
  schedule->days = ParseDays(fields[4]);
  if (schedule->days < 0 || ParseHours(std::string(fields[1]), *schedule) < 0) return -1;
  schedule->runsADay = schedule->stepHours ? (schedule->endHour - schedule->startHour) / schedule->stepHours + 1 : 1;
  return CopyText(schedule->command, sizeof schedule->command, CommandOf(*line)) ? 1 : RECORD(kErrFailure);
}
