#include "common/common.h"

#include <tebosdk/schedule.h>

#include "common/lines.h"
#include "schedule/schedule_internal.h"

namespace {

bool IsHour(int hour) { return hour >= 0 && hour < 24; }

bool IsSound(const TEBOSCHEDULE &schedule) {
  return (schedule.days & 127) && IsHour(schedule.startHour) && IsHour(schedule.endHour) &&
         schedule.startHour <= schedule.endHour && IsHour(schedule.stepHours) && schedule.minute >= 0 &&
         schedule.minute < 60 && IsText(schedule.command) && !Trim(schedule.command).empty() &&
         EscapePercents(schedule.command).size() <= kLongestCommand && !strchr(schedule.command, '\n');
}

std::string Days(int mask) {
  if ((mask & 127) == 127) return "*";
  std::string days;
  for (int day = 0; day < 7; day++)
    if (mask >> day & 1) days += (days.empty() ? "" : ",") + std::to_string(day);
  return days;
}

std::string Hours(const TEBOSCHEDULE &schedule) {
  if (schedule.stepHours == 0 || schedule.endHour == schedule.startHour) return std::to_string(schedule.startHour);
  return Format("%d-%d/%d", schedule.startHour, schedule.endHour, schedule.stepHours);
}

}  // namespace

int TEBOScheduleSetNoHup(const TEBOSCHEDULE *schedule, int append) {
  const AsRoot root;
  if (!schedule) return FAIL(kErrBadParameter, "PTEBOSCHEDULE is NULL");
  if (!IsSound(*schedule)) {
    return FAIL(kErrBadParameter, "time or command error %d,%d,%d,%d,%.1023s", schedule->startHour, schedule->minute,
                schedule->stepHours, schedule->endHour, schedule->command);
  }
  const std::string line = Format("%d\t%s\t*\t*\t%s\troot\t%s", schedule->minute, Hours(*schedule).c_str(),
                                  Days(schedule->days).c_str(), EscapePercents(schedule->command).c_str());
  if (append) {
    return TLIBCFileAddLine(kCrontab, line.c_str(), 0x200) < 0
               ? FAILED("Failed to add line in crontab (0x%x)", TLIBCErrGet())
               : 0;
  }
  return TEBOUpdateCrontab(schedule->command, line.c_str(), 0) < 0 ? FAILED("fail to set the schedule to /etc/crontab")
                                                                   : 0;
}

int TEBOScheduleSet(const TEBOSCHEDULE *schedule, int append) {
  const AsRoot root;
  if (TEBOScheduleSetNoHup(schedule, append) < 0) return -1;
  TellCronDaemon();
  return 0;
}
