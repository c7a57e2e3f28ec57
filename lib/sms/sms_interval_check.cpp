#include "common/common.h"

#include <time.h>

#include "base/change.h"
#include "common/tmp_files.h"
#include "sms/sms_internal.h"

int TEBOSmsIntervalCheck(int intervalOn, int intervalMinutes, int source) {
  const AsRoot root;
  if (!intervalOn) return 0;
  if (INVALID(source != SMS_SOURCE_MANAGEMENT && source != SMS_SOURCE_SURVEILLANCE)) return -1;
  const char *path = source == SMS_SOURCE_MANAGEMENT ? "/tmp/LastSmsTime.Management" : "/tmp/LastSmsTime.Surveillance";
  const long long now = time(nullptr);
  bool isDue = false;
  const auto record = [&](std::string &text) {
    const auto last = ParseNumber<long long>(text);
    isDue = !last || *last > now || now - *last >= 60LL * intervalMinutes;  // the clock may have been set back
    if (isDue) text = std::to_string(now);
    return isDue;
  };
  const int code = MakeOwnFile(path) ? ChangeFile(path, record) : kErrOpen;
  if (!code) return isDue ? 0 : -1;
  FAIL(code, "Failed to set las sms time in %s, errno=%m", path);
  return 0;  // one message too many is better than none, as on a full disk
}
