#include "common/common.h"

#include <sys/time.h>
#include <tebosdk/time.h>

#include "common/local_time.h"
#include "time/time_power_on.h"

namespace {

constexpr int kDay = 24 * 60 * 60;

bool IsLeapYear(int year) { return year % 400 == 0 || (year % 4 == 0 && year % 100 != 0); }

bool IsDate(const TEBODATE &date) {
  constexpr int kDays[] = {31, 29, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
  return date.year >= 2000 && date.year <= 9999 && date.month >= 1 && date.month <= 12 && date.day >= 1 &&
         date.day <= kDays[date.month - 1] && (date.month != 2 || date.day < 29 || IsLeapYear(date.year)) &&
         date.hour >= 0 && date.hour < 24 && date.minute >= 0 && date.minute < 60 && date.second >= 0 &&
         date.second < 60;
}

tm ToTm(const TEBODATE &date) {
  tm local = {};
  local.tm_year = date.year - 1900;
  local.tm_mon = date.month - 1;
  local.tm_mday = date.day;
  local.tm_isdst = -1;  // the zone knows
  return local;
}

}  // namespace

int TEBODateGet(TEBODATE *date) {
  if (INVALID(!date)) return -1;
  const tm local = LocalTime(time(nullptr));
  *date = {local.tm_year + 1900, local.tm_mon + 1, local.tm_mday, local.tm_hour, local.tm_min, local.tm_sec};
  return 0;
}

int TEBODateSet(const TEBODATE *date) {
  const AsRoot root;
  if (INVALID(!date || !IsDate(*date))) return -1;
  tm local = ToTm(*date);
  local.tm_hour = date->hour;
  local.tm_min = date->minute;
  local.tm_sec = date->second;
  const timeval now = {mktime(&local), 0};
  if (now.tv_sec == -1 || settimeofday(&now, nullptr) != 0)
    return FAIL(kErrCommand, "Failed to set the clock, errno=%m");
  if (TEBORTCSet(0) < 0) return -1;
  KeepPowerOnTimes();
  return 0;
}

// A day has the same number in every zone.
int TEBOIDateFromDateToDays(int *days, const TEBODATE *date) {
  if (INVALID(!days || !date)) return -1;
  tm midnight = ToTm(*date);
  *days = static_cast<int>(timegm(&midnight) / kDay);
  return 0;
}

int TEBOIDateFromDaysToDate(int days, TEBODATE *date) {
  if (INVALID(days <= 0 || !date)) return -1;
  const time_t midnight = static_cast<time_t>(days) * kDay;
  tm day;
  if (!gmtime_r(&midnight, &day)) return RECORD(kErrQuery);
  date->year = day.tm_year + 1900;
  date->month = day.tm_mon + 1;
  date->day = day.tm_mday;
  return 0;
}

int TEBOSchedGetNowIndex() {
  const tm local = LocalTime(time(nullptr));
  return local.tm_hour + 24 * local.tm_wday;
}
