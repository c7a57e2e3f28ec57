#include "common/common.h"

#include <time.h>

#include "user/user_internal.h"

// The date is a day of the calendar, the same one whatever the machine's time zone is.
int TEBOUserExpiredDateFill(TEBOUSER *user, const char *date) {
  if (INVALID(!user || !date || !*date)) return -1;
  tm day = {}, real;
  const char *end = strptime(date, "%Y/%m/%d", &day);
  const int64_t seconds = end ? timegm(&(real = day)) : 0;
  if (!end || !Trim(std::string_view(end)).empty() || real.tm_mday != day.tm_mday)  // 2023/2/30 would be in March
    return FAIL(kErrMalformed, "Invalid date:%s or format:\"yyyy/mm/dd\"", date);
  // To some programs day 0 is no end at all.
  user->expire = static_cast<int32_t>(std::max<int64_t>(seconds / 86400, 1));
  return 0;
}

int TEBOUserExpiredDateGet(const TEBOUSER *user, char *date, int size) {
  if (INVALID(!user || !date || size <= 0)) return -1;
  *date = '\0';
  if (user->expire < 2) return 0;
  const time_t seconds = time_t{user->expire} * 86400;
  tm day;
  gmtime_r(&seconds, &day);
  const std::string text = Format("%d/%d/%d", day.tm_year + 1900, day.tm_mon + 1, day.tm_mday);
  return CopyText(date, static_cast<size_t>(size), text) ? 0 : RECORD(kErrFailure);
}
