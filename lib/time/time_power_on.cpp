#include "common/common.h"

#include <tebosdk/external.h>

#include "common/outlive_caller.h"
#include "time/time_power_on.h"

void KeepPowerOnTimes(Place caller) {
  SCHEDULE_ENTRY first;
  if (TEBOAutoPowerConfGet(0, 1, &first) == 0) return;  // what a caller has given to the BIOS itself stays
  const KeepRecord keep;
  const auto write = [] {
    unsetenv("TZ");  // the caller's own zone is not the machine's
    tzset();
    return TEBOAutoPoweronSet();
  };
  if (InOwnProcess(write, caller).value_or(-1) < 0)
    LogLine(LOG_ERR, caller.file, caller.line, "The machine may switch itself on at a wrong hour");
}
